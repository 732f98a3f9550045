/*
 * Runs the store with its project subscription on sample projects in a temporary folder, and
 * checks what opening, switching and refreshing leave in the slices and on disk. Three desktop
 * calls go through variables that a test can replace, to delay the document, withhold it or change
 * files at a chosen moment. Calls made directly on the desktop stand for another program, since
 * they bypass the store. Opening returns before the project has been read, so tests wait for
 * hydration before they look at the result.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { registerProjectReset } from "../project-reset";
import { useToastStore } from "../toasts";
import type { ProjectRecord } from "./project-record";
import { installProjectSubscription } from "./project-subscription";
import { refreshChapterList, refreshProjectDocument } from "./refresh-document";

let home: string;
let window: StoreInMemory;
let loadDocument: BrimelDesktop["loadProjectDocument"];
let loadStoredChapters: BrimelDesktop["loadStoredChapters"];
let beforeWatch: () => void;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "refresh-document-")));
  window = await startStoreInMemory(home, (desktop) => {
    loadDocument = vi.fn(desktop.loadProjectDocument);
    loadStoredChapters = desktop.loadStoredChapters;
    beforeWatch = () => undefined;
    return {
      // Looks the variable up at each call, so that a function assigned later in a test still
      // reaches the store that was started here.
      loadProjectDocument: (path) => loadDocument(path),
      loadStoredChapters: (path) => loadStoredChapters(path),
      watchProject(path) {
        beforeWatch();
        return desktop.watchProject(path);
      },
    };
  });
  installProjectSubscription(window.store);
  // The second call must do nothing. With two subscriptions the resets would run twice for each
  // switch, and the test of their order would see each entry doubled.
  installProjectSubscription(window.store);
});
afterEach(async () => {
  await state().closeProject();
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const hydrated = () => expect.poll(() => state().projectDocumentHydrated).toBe(true);

function makeProject(name: string, chapters = 3): ProjectRecord {
  const path = join(home, "Documents", "Tessary", name);
  makeSampleProject({ folder: path, chapters, charactersPerChapter: 300 });
  return { path, name, type: "novel" };
}

it("shows the chapters of a long work before its plan has arrived, and writes nothing until then", async () => {
  const project = makeProject("长夜");
  const file = join(project.path, "project.yaml");
  const text = readFileSync(file, "utf8");
  // Read before the loader is replaced below, to answer the request for the stored chapters while
  // the document itself is held back.
  const { episode_outlines = [], novel = { chapters: [] } } = (await loadDocument(project.path)) ?? {};
  loadStoredChapters = async () => ({ episode_outlines, novel });
  const load = loadDocument;
  let hasArrived = false;
  loadDocument = async (path) => {
    await expect.poll(() => hasArrived).toBe(true);
    return load(path);
  };

  await state().openProject(project);
  await expect.poll(() => state().novelChapters.length).toBe(3);
  // An edit made too early: it may change the list on the screen, but the file must stay as it
  // was. Once the document has arrived, the list has all three chapters again.
  state().setNovelChapters(state().novelChapters.slice(1));
  await state().whenChaptersWritten();
  expect(state().projectDocumentHydrated).toBe(false);
  expect(readFileSync(file, "utf8")).toBe(text);

  hasArrived = true;
  await hydrated();
  expect(state().novelChapters).toHaveLength(3);
});

it("empties the slices before anything else of a switch, and fills them for the new project", async () => {
  const [first, second] = [makeProject("长夜"), makeProject("晴日", 2)];
  const seen: string[] = [];
  // Records the state at the moment of the reset. "晴日 0" means that the new project is already
  // current while the three chapters of the former one are already gone.
  registerProjectReset(() => seen.push(`${state().currentProject?.name} ${state().novelChapters.length}`));
  let fails = true;
  registerProjectReset(() => {
    if (fails) throw new Error("stops no other reset");
  });
  registerProjectReset(() => seen.push("last"));
  const warn = vi.spyOn(console, "warn").mockReturnValue(undefined);

  await state().openProject(first);
  await hydrated();
  expect(state().novelChapters).toHaveLength(3);
  expect(state().creativeFields.outline).toBeDefined();
  // Changes the record of the project but not its path, so no reset may run: the list below has no
  // entry for it.
  state().updateProjectMeta({ tone: "冷" });

  await state().openProject(second);
  // Two entries for each opening. "last" stands there although the reset registered before it
  // throws.
  expect(seen).toEqual(["长夜 0", "last", "晴日 0", "last"]);
  expect(state()).toMatchObject({ projectDocumentHydrated: false, creativeFields: {}, novelChapters: [] });
  await hydrated();
  expect(state().novelChapters).toHaveLength(2);
  expect(state().recentProjects.map(({ path }) => path)).toEqual([second.path, first.path]);

  await state().closeProject();
  expect(state()).toMatchObject({ projectDocumentHydrated: false, novelChapters: [] });
  fails = false;
  warn.mockRestore();
});

it("asks again for a document that is held by another program, and does not open the project for writing before", async () => {
  const project = makeProject("长夜");
  const load = loadDocument;
  let tries = 0;
  // The first five tries find nothing, though the file exists, and the sixth loads it. The fifth
  // failure comes after the pauses of 250, 500, 1000 and 2000 ms and brings the error toast; one
  // pause of 5000 ms follows.
  loadDocument = async (path) => (++tries > 5 ? load(path) : null);
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const afterAWhile = (check: () => void) =>
    vi.waitFor(
      () => {
        // Advances in small steps, because the next pause is set only after real file access has
        // answered; a single long jump would pass before that timer exists.
        vi.advanceTimersByTime(500);
        check();
      },
      { timeout: 20_000 },
    );
  await state().openProject(project);
  await afterAWhile(() => expect(useToastStore.getState().toasts).toMatchObject([{ level: "error" }]));
  // The author has been told, but pages must still not write: the empty fields would replace the
  // work in the document.
  expect(state().projectDocumentHydrated).toBe(false);
  await afterAWhile(() => expect(state().projectDocumentHydrated).toBe(true));
  vi.useRealTimers();
  expect(state().creativeFields.outline).toBeDefined();
});

it("loads nothing after the window's own writes, and once after those of others", async () => {
  const project = makeProject("长夜");
  await state().openProject(project);
  await hydrated();
  // Hydrating starts a word count without waiting for it. This one is awaited before the loads are
  // counted.
  await state().refreshWordCount();
  const loads = () => vi.mocked(loadDocument).mock.calls.length;
  const before = loads();

  const { outline } = state().creativeFields;
  state().updateField("outline", { ...(outline as object), main_goal: "寻灯" });
  state().updateProjectMeta({ tone: "冷" });
  await state().saveProject();
  // The known version still matches the document after the store's own writes, so the refresh ends
  // before it loads anything.
  await refreshProjectDocument(window.store, project.path, { hydrate: false });
  expect(loads()).toBe(before);

  await window.desktop.syncField(project.path, "outline", { main_goal: "灭灯" });
  await window.desktop.syncProjectMeta(project.path, { logline: "统筹写的" });
  // The second and third call find a refresh that is waiting and has not begun, and share its
  // promise. Hence one more load, not three.
  const refreshes = [1, 2, 3].map(() => refreshProjectDocument(window.store, project.path, { hydrate: false }));
  await Promise.all(refreshes);
  expect(loads()).toBe(before + 1);
  expect(state().creativeFields.outline).toMatchObject({ main_goal: "灭灯" });
  // The logline comes from the outside write, while the tone that this window saved earlier is
  // kept.
  expect(state().currentProject).toMatchObject({ logline: "统筹写的", tone: "冷" });
});

it("misses nothing that another program brings while the project opens", async () => {
  const project = makeProject("长夜");
  await state().openProject(project);
  await hydrated();
  const path = `${project.path}/${state().novelChapters[0]?.sections[0]?.contentFile}`;
  const text = readFileSync(path, "utf8");
  state().openFile(path, "", text);
  await state().closeProject();

  // Runs just before the folder is watched, when the former tab has been restored, so no event can
  // be relied on to report these writes. The tab is right only because open files are compared
  // with the disk once watching has begun.
  beforeWatch = () => {
    writeFileSync(path, `${text}另一台电脑写的。`);
    writeFileSync(join(project.path, "chapters", "第04章.md"), "");
  };
  await state().openProject(project);
  await hydrated();
  await expect.poll(() => state().openFiles.map(({ content }) => content)).toEqual([`${text}另一台电脑写的。`]);
  // Three sample chapters and the empty file: the list is derived from the folder after watching
  // has begun.
  expect(state().novelChapters).toHaveLength(4);
});

it("takes the details from the document when a project is opened from an old list", async () => {
  const project = makeProject("长夜");
  // Written on another computer, where the project lies elsewhere.
  const input = { logline: "新", synopsis: "新", coverImage: "D:\\长夜\\cover.png" };
  await window.desktop.syncProjectMeta(project.path, input);
  const coverImage = join(project.path, "cover.png");
  await state().openProject({ ...project, logline: "旧", projectId: "42", coverImage });
  // Typed before the document has been taken over, so it must win over the synopsis stored there.
  // The old logline of the list must lose, and the id, which was not written to the document here,
  // must stay.
  state().updateProjectMeta({ synopsis: "刚打的" });
  await hydrated();
  expect(state().currentProject).toMatchObject({ logline: "新", synopsis: "刚打的", projectId: "42", coverImage });
});

it("shows what a restored version says of the chapters, and leaves it in the document", async () => {
  const project = makeProject("长夜");
  const { desktop, store } = window;
  const document = await desktop.loadProjectDocument(project.path);
  const [first, ...others] = document?.novel?.chapters ?? [];
  // Replaces the summary of the first chapter alone and passes the others on as they were read.
  const summarised = (summary: string) => [{ ...first, id: first?.id ?? "", summary }, ...others];
  const storedSummary = async () => (await desktop.loadProjectDocument(project.path))?.novel?.chapters[0]?.summary;
  const chapterFile = first?.sections[0]?.content_file ?? "";

  await desktop.syncChaptersMeta(project.path, summarised("初稿"));
  await desktop.gitInit(project.path);
  const { oid } = await desktop.gitCreateNode(project.path, "初稿");
  await desktop.syncChaptersMeta(project.path, summarised("二稿"));
  await desktop.writeFile(join(project.path, chapterFile), "---\norder: 1\n---\n\n雨停了。");
  await state().openProject(project);
  await hydrated();
  expect(state().novelChapters[0]?.summary).toBe("二稿");

  await desktop.gitRestoreVersion(project.path, oid, "回到初稿");
  // Names only the chapter file, although the restored version changed the summary in the document
  // as well.
  await refreshChapterList(store, project.path, [chapterFile]);
  await expect.poll(() => state().novelChapters[0]?.summary).toBe("初稿");
  // The refresh must not write 二稿, which the window showed until now, back over the restored
  // summary.
  expect(await storedSummary()).toBe("初稿");

  await desktop.syncChaptersMeta(project.path, summarised("统筹写的"));
  // Naming the document makes the refresh read it before it derives the chapters, since the write
  // above bypassed the store. The summary is therefore there as soon as the call resolves, without
  // polling.
  await refreshChapterList(store, project.path, ["project.yaml"]);
  expect(state().novelChapters[0]?.summary).toBe("统筹写的");
});
