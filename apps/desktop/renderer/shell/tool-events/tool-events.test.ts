/*
 * Runs the event handling on a store started in memory with files in a temporary folder. A test
 * usually changes the disk first and then tells the handler, as the watcher or an agent would.
 * Results are polled, because files are read asynchronously and refreshes wait for a pause. The
 * wrapped desktop calls record into `reads`, `counts` and `lists`, which are emptied once the
 * project is open, so that a test sees only what its own events caused.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop, ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { registerEditorContentFlush } from "../../store/file-tabs/editor-flush";
import { conflictTitle } from "../../store/file-tabs/file-tab";
import { installProjectSubscription } from "../../store/project/project-subscription";
import { useToastStore } from "../../store/toasts";
import { handleToolEvent, TOOL_EVENT } from "./handle-tool-event";
import { createEventRefreshes, type EventRefreshes } from "./refresh-after-events";

let home: string;
let folder: string;
let running: StoreInMemory;
let refreshes: EventRefreshes;
let readFile: BrimelDesktop["readFile"];
/** Paths that were read since the project was opened. */
let reads: string[];
let counts: number;
let lists: number;
let passedOn: unknown[];

beforeEach(async () => {
  const page = new EventTarget();
  // The handler sends its event on the window, and a bare `EventTarget` is enough to receive it.
  vi.stubGlobal("window", page);
  passedOn = [];
  page.addEventListener(TOOL_EVENT, (event) => passedOn.push((event as CustomEvent).detail));
  // The temporary folder can be a symbolic link, as on macOS; resolved here, so that paths compare
  // equal as text later.
  home = realpathSync(mkdtempSync(join(tmpdir(), "tool-events-")));
  running = await startStoreInMemory(home, (desktop) => {
    // Kept in a variable that the wrapper looks up at each call, so a test can put another reader
    // in its place midway.
    readFile = desktop.readFile;
    return {
      readFile(path) {
        // Recorded without the folder and its slash, so a full path to notes.md shows up as
        // "notes.md".
        reads.push(path.slice(folder.length + 1));
        return readFile(path);
      },
      readChapters(...request) {
        lists += 1;
        return desktop.readChapters(...request);
      },
      wordCount(path) {
        counts += 1;
        return desktop.wordCount(path);
      },
    };
  });
  installProjectSubscription(running.store);
  refreshes = createEventRefreshes(running.store);
  folder = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder, chapters: 3, charactersPerChapter: 100 });
  reads = [];
  counts = 0;
  lists = 0;
  await state().openProject({ path: folder, name: "长夜", type: "novel" });
  // Opening counts the words once on its own. Were this not awaited, that count could arrive after
  // the reset below and be taken for a test's own.
  await expect.poll(() => counts).toBe(1);
  state().setPreferences({ locale: "zh-CN" });
  useToastStore.setState({ toasts: [] });
  reads = [];
  counts = 0;
  lists = 0;
});
afterEach(() => {
  // Stops timers that are still waiting before the application quits and the folder goes; they
  // would otherwise fire into the next test.
  refreshes.cancel();
  running.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => running.store.getState();
const tell = (event: ToolEvent) => handleToolEvent(running.store, refreshes, event);
/**
 * Speaks as the watcher does: `paths` is always given, so the handler does not take the change for
 * an agent's. Called without arguments it names nothing, which stands for any file.
 */
const changed = (...paths: string[]) =>
  tell({ type: "file:changed", projectPath: folder, path: paths[0] ?? "", paths });
const notes = () => `${folder}/notes.md`;
const tabOf = (path: string) => state().openFiles.find((open) => open.path === path);
const tab = () => tabOf(notes());
/**
 * Disk and tab start with the same text, so the tab counts as untouched.
 */
function openNotes(text: string) {
  writeFileSync(notes(), text);
  state().openFile(notes(), "notes.md", text);
}

it("takes over what somebody else wrote, and never what the author has typed over", async () => {
  openNotes("旧");
  writeFileSync(notes(), "新");
  changed("/notes.md");
  await expect.poll(() => tab()?.content).toBe("新");

  // The editor still holds the last letters back.
  const unregister = registerEditorContentFlush(() => state().updateFileContent(notes(), "新的一句"));
  // `reconcileTab` flushes the editor before it looks at the tab, so the words held back above
  // arrive in time and the tab is marked instead of overwritten.
  writeFileSync(notes(), "别人的");
  changed("notes.md");
  await expect.poll(() => tab()?.externalState).toBe("changed");
  expect(tab()).toMatchObject({ content: "新的一句", isOthersTextByAgent: false });
  unregister();

  // Ends the first conflict while the author's words stay unsaved. Only a tab with unsaved words
  // is marked when its file is deleted.
  state().keepLocalVersion(notes());
  rmSync(notes());
  changed(notes());
  await expect.poll(() => tab()?.externalState).toBe("deleted");
});

it("says that it was the agent who wrote over typed words, also where the disk was first to tell", async () => {
  openNotes("旧");
  state().updateFileContent(notes(), "我的");
  writeFileSync(notes(), "Agent 的");
  changed("notes.md");
  await expect.poll(() => tab()?.externalState).toBe("changed");
  // Without `paths` this is an agent's report of the same write that the watcher has already told
  // of.
  tell({ type: "file:changed", projectPath: folder, path: "notes.md" });
  await expect.poll(() => conflictTitle(tab()!)).toBe("fileEditor.agentChangedTitle");
  changed("notes.md");
  // One read for each of the three events. Waiting for the third makes sure that the watcher's
  // repeat has been looked at before the agent's mark is checked.
  await expect.poll(() => reads.length).toBe(3);
  expect(tab()).toMatchObject({ content: "我的", isOthersTextByAgent: true });
});

it("follows a file that another program has renamed, with the words typed there", async () => {
  openNotes("旧");
  state().updateFileContent(notes(), "旧，还有新的一句");
  mkdirSync(join(folder, "卷一"));
  // A second new file, so that the renamed one has to be told apart from another that turned up in
  // the same burst.
  writeFileSync(join(folder, "another.md"), "别的");
  renameSync(notes(), join(folder, "卷一", "笔记.md"));
  // A save may notice first that the file is gone.
  expect(await state().saveAllOpenFiles()).toEqual({ failed: [notes()] });
  expect(tab()?.externalState).toBe("deleted");
  changed("notes.md", "another.md", "卷一", "卷一/笔记.md");
  const moved = () => state().openFiles.find(({ path }) => path === `${folder}/卷一/笔记.md`);
  // A mark left on the moved tab would come first here and fail the comparison, so this checks
  // both the text and the absence of a conflict.
  await expect.poll(() => moved()?.externalState ?? moved()?.content).toBe("旧，还有新的一句");
  expect(await state().saveAllOpenFiles()).toEqual({ failed: [] });
  expect(readFileSync(join(folder, "卷一", "笔记.md"), "utf8")).toBe("旧，还有新的一句");
  // Saving must go to the new place and not bring the old file back.
  expect(existsSync(notes())).toBe(false);
  await expect.poll(() => running.desktop.listUnsavedTexts(folder)).toEqual([]);
});

it("has a chapter in its list again that another program deleted and the author saves all the same", async () => {
  const ids = () => state().novelChapters.map(({ id }) => id);
  const all = ids();
  const file = state().novelChapters[1]?.sections[0]?.contentFile ?? "";
  const path = `${folder}/${file}`;
  state().openFile(path, "", readFileSync(path, "utf8"));
  rmSync(path);
  changed(file);
  await expect.poll(ids).toHaveLength(2);
  state().updateFileContent(path, `${tabOf(path)?.content}灯灭了。`);
  // The first save fails because the file is gone, and asking again writes it. No event is told
  // after that, so the chapter has to come back into the list through the save itself.
  expect(await state().saveFile(path)).toBe(false);
  expect(await state().saveFile(path)).toBe(true);
  await expect.poll(ids).toEqual(all);
});

it("reads a file again that was saved while it was being read", async () => {
  openNotes("旧");
  const read = readFile;
  // Lets the author save between the read of the old text and its delivery. The tab's saved text
  // then differs from the one asked about, so the stale result is dropped and the file read once
  // more.
  readFile = async (path) => {
    const text = await read(path);
    // Restored before the save, so that this detour happens only once.
    readFile = read;
    state().updateFileContent(notes(), "作者的");
    await state().saveFile(notes());
    return text;
  };
  changed("notes.md");
  await expect.poll(() => reads).toEqual(["notes.md", "notes.md"]);
  expect(tab()).toMatchObject({ content: "作者的", savedContent: "作者的" });
  expect(tab()?.externalState).toBeUndefined();
});

it("refreshes once after a burst", async () => {
  const [first, second] = state().novelChapters.map(({ sections }) => sections[0]?.contentFile ?? "");
  changed(first ?? "");
  // A full path beside a file that is no chapter: the burst still needs its list only once.
  changed(`${folder}/${second}`, "cover.png");
  tell({ type: "chapter:changed", projectPath: folder, chapterId: state().novelChapters[1]?.id ?? "" });
  // Three events ask for a count within the 400 ms pause, each starting the wait anew, so one
  // count follows the last.
  await expect.poll(() => counts).toBe(1);
  await expect.poll(() => lists).toBe(1);
  // Passing events on to the pages is not held back: each of the three arrives.
  expect(passedOn).toHaveLength(3);
});

it("brings in a document that another program has changed", async () => {
  // Writes to the disk past the store, which learns of it only through the event.
  await running.desktop.syncField(folder, "creative_brief", { rawRequirement: "别人写的" });
  changed("project.yaml");
  await expect.poll(() => state().creativeFields.creative_brief).toMatchObject({ rawRequirement: "别人写的" });
});

it("reads everything again when another state of the folder took its place", async () => {
  openNotes("旧");
  writeFileSync(notes(), "新");
  await running.desktop.syncField(folder, "creative_brief", { rawRequirement: "别人写的" });
  rmSync(join(folder, state().novelChapters[0]?.sections[0]?.contentFile ?? ""));
  // Names no file, so the tab, the document and the chapter list all have to be read again.
  changed();
  await expect.poll(() => tab()?.content).toBe("新");
  await expect.poll(() => state().creativeFields.creative_brief).toMatchObject({ rawRequirement: "别人写的" });
  await expect.poll(() => state().novelChapters).toHaveLength(2);
});

it("keeps events of other projects away, but tells of every damaged document", () => {
  const projectPath = "C:\\书\\旧作";
  tell({ type: "file:changed", projectPath, path: "notes.md" });
  tell({ type: "style_input_requested", projectPath });
  // Checked without polling, since passing on and requesting both happen inside the call.
  expect(passedOn).toEqual([]);
  expect(state().pendingStyleInput).toBeNull();

  const backupPath = "C:\\书\\旧作\\project.yaml.bak";
  const quarantined = {
    type: "project:quarantined",
    projectPath,
    backupPath,
    reason: "缩进",
    recovered: true,
  } as const;
  tell(quarantined);
  // Told twice but listed once, as both carry the same key. The key has its slashes normalized,
  // while the body shows the backup's path as it was told.
  tell(quarantined);
  expect(state().notifications).toMatchObject([
    { key: "project-quarantine:C:/书/旧作", body: expect.stringContaining(`已备份至：${backupPath}（`) },
  ]);
  expect(useToastStore.getState().toasts.at(-1)).toMatchObject({ level: "warning", message: "工程文件无法解析" });
});

it("tells of a damaged database, and where it lies once it is mended", () => {
  tell({ type: "database:damaged" });
  tell({ type: "database:damaged", damagedFile: "/旧库" });
  // The newest comes first, so the mended database stands above the damage that was told before
  // it.
  expect(state().notifications).toMatchObject([
    { title: "数据库损坏过，已经修复", body: expect.stringMatching(/留在：\/旧库$/) },
    { title: "数据库有损坏，请重新启动" },
  ]);
});

it("tells the author in a toast what needs their eye", () => {
  // Toasts are shown within the call, so they can be read right after it; emptying the list first
  // leaves only those of this event.
  const told = (event: ToolEvent) => {
    useToastStore.setState({ toasts: [] });
    tell(event);
    return useToastStore.getState().toasts.map(({ level, message, duration }) => `${level} ${duration} ${message}`);
  };
  // The middle key has no name and must not leave a gap in the list.
  const keys = ["甲", "", "丙"].map((keyName, at) => ({ keyId: String(at), keyName }));
  const indexed = { type: "tessary:indexed", kind: "asset_cards", projectPath: folder } as const;
  expect(told({ type: "cli:auth-dead", keys })).toEqual([expect.stringMatching(/^warning 30000 .*（甲、丙）/)]);
  expect(told({ type: "cli:text-agent-fallback" })).toEqual([expect.stringMatching(/^warning 15000 /)]);
  expect(told({ ...indexed, status: "success", count: 0 })).toEqual([]);
  expect(told({ ...indexed, status: "success", count: 4 })).toEqual([expect.stringMatching(/^success .*4 张/)]);
  expect(told({ ...indexed, status: "error", count: 0, message: "磁盘已满" })).toEqual([
    expect.stringMatching(/^error .*磁盘已满/),
  ]);
});
