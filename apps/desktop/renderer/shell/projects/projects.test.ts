/*
 * Exercises the making, opening, renaming, duplicating, deleting and listing of projects against a
 * store whose desktop works on real files in a temporary home. Each test starts with a new home
 * and a new store. Through `outside` it steers what the folder picker returns and which desktop
 * calls fail, also halfway through a test. Results are read from the store's state, from the
 * toasts and from the disk, so that what the window shows and what is stored are held against each
 * other.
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
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { rememberSessionProject } from "../../agent-panel/events/session-memory";
import { installProjectSubscription } from "../../store/project/project-subscription";
import { useToastStore } from "../../store/toasts";
import { changeName, deleteProject } from "./change-project";
import { createProject } from "./create-project";
import { openListedProject, openProjectFlow } from "./open-project-flow";
import { currentProjects } from "./refresh-projects";

let home: string;
let window: StoreInMemory;
/** What the author picks, and what goes wrong. */
let outside: { picked: string | null; unwritable?: string; registryLocked?: boolean };

beforeEach(async () => {
  // On macOS the temporary directory is reached through a symbolic link. Resolving it first keeps
  // the expected paths equal to any that come back resolved.
  home = realpathSync(mkdtempSync(join(tmpdir(), "projects-")));
  outside = { picked: null };
  // These replacements read `outside` at the moment of the call, so a test can change the outcome
  // between two steps. What they do not replace or refuse goes to the real desktop.
  window = await startStoreInMemory(home, (desktop) => ({
    pickProjectDirectory: async () => outside.picked,
    saveProjectMeta: async (path, meta) =>
      path === outside.unwritable ? { ok: false, error: "disk full" } : desktop.saveProjectMeta(path, meta),
    listRegisteredProjects: async () => {
      // Thrown in an async function, this becomes a rejected promise, which `currentProjects`
      // turns into null: no answer, as opposed to an empty list.
      if (outside.registryLocked) throw new Error("database is locked");
      return desktop.listRegisteredProjects();
    },
  }));
});
afterEach(() => {
  // The application ends before its home is removed, so that it is not left working on files that
  // are going away.
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
/**
 * Each call gets a set of its own unless the test passes one. A second try that should carry on
 * from the first needs the same set.
 */
const make = (name: string, made = new Set<string>(), coverSrc?: string) =>
  createProject(window.store, { name, parentDir: "", coverSrc }, made);
const folderOf = (name: string) => join(home, "Documents", "Tessary", name);

it("makes a project with its document, its number and its cover, and opens it", async () => {
  const picture = join(home, "Documents", "Tessary", "图.png");
  // No project has been made yet, so the folder for the picture has to be created first.
  mkdirSync(folderOf(""), { recursive: true });
  writeFileSync(picture, "png");
  expect(await make("长夜", new Set(), picture)).toEqual({ opened: true, failed: [] });
  expect(state().currentProject).toMatchObject({ name: "长夜", type: "novel", path: folderOf("长夜") });
  // The document is read back from the disk: its number must be the one in the store, and its
  // cover must be the copy in the project's folder, not the picture that was picked.
  const document = await window.desktop.loadProjectDocument(folderOf("长夜"));
  expect(document).toMatchObject({
    meta: {
      name: "长夜",
      cover_image: join(folderOf("长夜"), "cover.png"),
      project_id: state().currentProject?.projectId,
    },
    creative_brief: { rawRequirement: "长夜" },
  });
  expect(existsSync(join(folderOf("长夜"), "chapters"))).toBe(true);
});

it("touches nothing of a work that already has the name", async () => {
  await make("长夜");
  const before = readFileSync(join(folderOf("长夜"), "project.yaml"), "utf8");
  // The cover does not exist either. Matching the message makes sure that the name is the reason
  // for the refusal.
  await expect(make("长夜", new Set(), "/nowhere.png")).rejects.toThrow(/already exists|已存在/);
  expect(readFileSync(join(folderOf("长夜"), "project.yaml"), "utf8")).toBe(before);
});

it("opens at a second try what could be made but not opened at the first", async () => {
  await make("旧作");
  // The open work now has a change that is not saved. With its folder unwritable below, it cannot
  // be left, so the new work is made on disk but the old one stays open.
  state().updateProjectMeta({ logline: "还没有存下的一句" });
  const made = new Set<string>();
  outside.unwritable = folderOf("旧作");
  expect(await make("新作", made)).toMatchObject({ opened: false, error: "disk full" });
  expect(state().currentProject?.name).toBe("旧作");
  outside.unwritable = undefined;
  // The folder exists by now, and a plain second call would be refused as in the test above. The
  // same `made` set lets this one go on to the opening.
  expect(await make("新作", made)).toMatchObject({ opened: true });
});

it("opens a folder without a document under its own name, and a known one under its stored name", async () => {
  const folder = folderOf("散稿");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "开头.md"), "雨停了。");
  outside.picked = folder;
  await openProjectFlow(window.store);
  expect(state().currentProject).toMatchObject({ name: "散稿", type: "novel", path: folder });
  expect(existsSync(join(folder, "project.yaml"))).toBe(true);
  // The number in the store must also be the one written to the folder, or the next opening would
  // not recognise the project.
  const { projectId } = state().currentProject ?? {};
  expect(await window.desktop.loadProjectMeta(folder)).toMatchObject({ projectId });
  const told = useToastStore.getState().toasts.map(({ message }) => message);
  expect(told).toContainEqual(expect.stringContaining("Chapters"));

  // Undefined means that the change went through; a refusal comes back as text. Only the stored
  // name changes: the same folder is picked again below and opens as 雨季 with its old number.
  expect(
    await changeName(window.store, "rename", { name: "散稿", path: folder, type: "novel" }, "雨季"),
  ).toBeUndefined();
  await state().closeProject();
  await openProjectFlow(window.store);
  expect(state().currentProject).toMatchObject({ name: "雨季", projectId });
});

it("opens the work whose chapters were picked, and never all works as one", async () => {
  await make("长夜");
  await state().closeProject();
  outside.picked = join(folderOf("长夜"), "chapters");
  mkdirSync(outside.picked, { recursive: true });
  await openProjectFlow(window.store);
  expect(state().currentProject).toMatchObject({ name: "长夜", path: folderOf("长夜") });
  await state().closeProject();

  // This folder holds all the works. Picking it must open nothing and must not leave a document
  // there that would turn it into a project.
  outside.picked = dirname(folderOf("长夜"));
  await openProjectFlow(window.store);
  expect(state().currentProject).toBeNull();
  expect(existsSync(join(outside.picked, "project.yaml"))).toBe(false);
});

it("says what stands in the way of a name, and changes nothing", async () => {
  await make("长夜");
  const project = { name: "长夜", path: folderOf("长夜"), type: "novel" } as const;
  // The toast store is shared by the tests of this file, so earlier messages have to go before an
  // empty list can prove anything.
  useToastStore.setState({ toasts: [] });
  // The refusal is returned to the caller, who shows it; the empty toast list below checks that it
  // is not said twice.
  expect(await changeName(window.store, "rename", project, "a/b")).toMatch(/\/ : \*/);
  expect(await changeName(window.store, "duplicate", project, "长夜")).toMatch(/already exists|已存在/);
  expect(useToastStore.getState().toasts).toEqual([]);
  expect(state().recentProjects).toEqual([]);
});

it.each([
  ["deleted", "new one"],
  ["deleted", "copy of another"],
  ["renamed by another program", "new one"],
])("shows nothing of a work that was %s in a %s of its name", async (fate, successor) => {
  installProjectSubscription(window.store);
  await make("晴日");
  await make("长夜");
  const project = { name: "长夜", path: folderOf("长夜"), type: "novel" } as const;
  // The pending patch is kept under its session and names no project. This ties the session to the
  // path, which a successor will take over.
  rememberSessionProject("s1", project.path);
  const patch = {
    field: "chapter_candidate",
    action: "set",
    data: {},
    fieldVersion: 1,
    generatedBy: "test",
  } as const;
  state().setPendingPatch("s1", { runId: "s1", createdAt: "", patches: [patch] });
  window.store.setState({ chainRunAnchorByProject: { [project.path]: "s1" } });
  await state().closeProject();
  // Closing alone must keep the patch. Otherwise the empty result at the end would say nothing
  // about the deletion or the successor.
  expect(state().pendingPatchBySession).toHaveProperty("s1");

  // A deletion goes through the application, while the renaming happens behind its back and can
  // only be noticed afterwards.
  if (fate === "deleted") expect(await deleteProject(window.store, project)).toBe(true);
  else renameSync(project.path, folderOf("旧夜"));
  if (successor === "new one") await make("长夜");
  else {
    // The copy is opened with the record of the deleted work: the same name and path, and no
    // number to tell the two apart.
    const original = { name: "晴日", path: folderOf("晴日"), type: "novel" } as const;
    expect(await changeName(window.store, "duplicate", original, "长夜")).toBeUndefined();
    await state().openProject(project);
  }
  const { pendingPatchBySession, chainRunAnchorByProject } = state();
  expect({ pendingPatchBySession, chainRunAnchorByProject }).toEqual({
    pendingPatchBySession: {},
    chainRunAnchorByProject: {},
  });
});

it("lists the projects that are there, most recently opened first, with covers that exist", async () => {
  await make("甲");
  await make("乙");
  await make("丙");
  // The stored name and cover now differ from those at the making, and the cover names a file that
  // does not exist. The list must take the name and drop the cover.
  await window.desktop.saveProjectMeta(folderOf("乙"), {
    name: "乙（修订）",
    coverImage: join(folderOf("乙"), "没了.png"),
  });
  const names = async (former: Parameters<typeof currentProjects>[1] = []) =>
    (await currentProjects(window.store.desktop, former)).map(({ name, coverImage }) => [name, coverImage]);
  // The former entry has the path of 丙, so it counts as the same project: 丙 appears once, under
  // its stored name.
  expect(await names([{ name: "陈年旧列表", path: folderOf("丙"), type: "novel" }])).toEqual([
    ["丙", undefined],
    ["乙（修订）", undefined],
    ["甲", undefined],
  ]);

  // The main process cannot say: the former list counts, and what cannot be asked after stays.
  outside.registryLocked = true;
  expect(await names([{ name: "别处", path: "/elsewhere/别处", type: "novel" }])).toEqual([["别处", undefined]]);
});

it("keeps a project in sight whose folder another program has renamed, until it is found at its new place", async () => {
  await make("甲");
  await make("乙");
  const refresh = async () => {
    // Each result becomes the former list of the next call, as on the shelf. Without that, a
    // missing project would have nowhere to be remembered.
    state().replaceRecentProjects(await currentProjects(window.store.desktop, state().recentProjects));
    return state().recentProjects.map(({ name, missing }) => (missing ? `${name}?` : name));
  };
  expect(await refresh()).toEqual(["乙", "甲"]);
  const [, project] = state().recentProjects;
  renameSync(folderOf("甲"), folderOf("甲（旧稿）"));
  expect([project && (await openListedProject(window.store, project)), state().currentProject?.name]).toEqual([
    false,
    "乙",
  ]);
  expect(await refresh()).toEqual(["乙", "甲?"]);
  // The second time, the former list holds the record already marked as missing, and that must not
  // make it drop out.
  expect(await refresh()).toEqual(["乙", "甲?"]);

  outside.picked = folderOf("甲（旧稿）");
  await openProjectFlow(window.store);
  // The folder has a new name, but the project keeps its stored one. Its number matches the
  // missing record, so 甲 is listed once and without the question mark.
  expect(await refresh()).toEqual(["甲", "乙"]);
});
