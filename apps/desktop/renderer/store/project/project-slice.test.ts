/*
 * Drives the project slice through a whole app store, with a main process in memory and real
 * folders on disk. The tests open, edit, save, close and restore projects, then compare the state
 * with the files and the remembered last project. Failures and edits in the middle of a save come
 * from replaced desktop members.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { createAppStore } from "../app-store";
import { clearLastProject, loadLastProject, persistLastProject } from "./last-project";
import type { ProjectRecord } from "./project-record";

let home: string;
let window: StoreInMemory;
/** Members that a test lays over the desktop API. */
let changed: { -readonly [Member in "saveProjectMeta" | "writeFile"]?: BrimelDesktop[Member] };

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "project-slice-")));
  changed = {};
  // `changed` is looked up at every call, so a test can replace a member or give it back while the
  // store is running.
  window = await startStoreInMemory(home, (desktop) => ({
    saveProjectMeta: (...args) => (changed.saveProjectMeta ?? desktop.saveProjectMeta)(...args),
    writeFile: (...args) => (changed.writeFile ?? desktop.writeFile)(...args),
  }));
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();

function makeProject(name: string): ProjectRecord {
  const path = join(home, "Documents", "Tessary", name);
  mkdirSync(join(path, "chapters"), { recursive: true });
  return { path, name, type: "novel" };
}

/**
 * Opens the tab as empty and then changes its text, so the text is in the window but not yet on
 * disk. The path is joined with "/", and the returned value is the one that `failed` reports.
 */
function typeInto(project: ProjectRecord, file: string, text: string) {
  const path = `${project.path}/chapters/${file}`;
  state().openFile(path, file, "");
  state().updateFileContent(path, text);
  return path;
}

it("saves tabs and details before another project opens", async () => {
  const [first, second] = [makeProject("长夜"), makeProject("晴日")];
  expect(await state().openProject(first)).toEqual({ opened: true, failed: [] });
  const chapter = typeInto(first, "001.md", "雨下了一夜。");
  // Only the state and the last project record change here; the document gets the logline from the
  // flush inside the next `openProject`.
  state().updateProjectMeta({ logline: "寻灯人" });
  expect(await state().openProject(second)).toEqual({ opened: true, failed: [] });
  expect(readFileSync(chapter, "utf8")).toBe("雨下了一夜。");
  expect(await window.desktop.loadProjectMeta(first.path)).toMatchObject({ logline: "寻灯人" });
  expect(state()).toMatchObject({ currentProject: second, saveStatus: "saved" });
  expect(loadLastProject()).toEqual(second);
});

it("keeps the project open whose text cannot be saved, and names the file", async () => {
  const [first, second] = [makeProject("长夜"), makeProject("晴日")];
  await state().openProject(first);
  const chapter = typeInto(first, "001.md", "雨下了一夜。");
  // With a tab that fails, the flush stops before the details, and both opening and closing are
  // refused.
  changed.writeFile = async () => false;
  expect(await state().openProject(second)).toEqual({ opened: false, failed: [chapter] });
  expect(await state().closeProject()).toEqual({ closed: false, failed: [chapter] });
  expect(state()).toMatchObject({ currentProject: first, saveStatus: "error" });
});

it("opens the project that was asked for last", async () => {
  const [first, second, third] = [makeProject("长夜"), makeProject("晴日"), makeProject("微雨")];
  await state().openProject(first);
  // The unsaved detail is needed: without it the first of the two calls would switch at once, with
  // no wait in which the other could overtake it.
  state().updateProjectMeta({ tone: "冷" });
  // The calls take tokens 2 and 3. When the flush of the first is done, its token 2 is no longer
  // the latest, so it gives up without an error.
  const answers = await Promise.all([state().openProject(second), state().openProject(third)]);
  expect(answers).toEqual([
    { opened: false, failed: [] },
    { opened: true, failed: [] },
  ]);
  expect(state().currentProject).toEqual(third);
});

it("saves details that are edited during a save, and none that the author left alone", async () => {
  const project = makeProject("长夜");
  // The synopsis is only in the document, not in the record that gets opened.
  await window.desktop.ensureProjectDocument(project.path, { name: "长夜", synopsis: "旧" });
  await state().openProject(project);
  state().updateProjectMeta({ logline: "一" });
  changed.saveProjectMeta = async (path, input) => {
    // Removed first, so that this runs for one save and the following round reaches the real
    // method.
    changed.saveProjectMeta = undefined;
    // These edits come after the input of the running save was put together, so the loop in
    // `saveEverything` has to go round again.
    state().updateProjectMeta({ logline: "二", genre: "悬疑" });
    // Another writer changes the synopsis meanwhile. The author never edited that field, so the
    // save must not put an older value over it.
    await window.desktop.syncProjectMeta(path, { synopsis: "统筹写的" });
    return window.desktop.saveProjectMeta(path, input);
  };
  expect(await state().flushDirty()).toEqual({ failed: [] });
  expect(await window.desktop.loadProjectMeta(project.path)).toMatchObject({
    logline: "二",
    genre: "悬疑",
    synopsis: "统筹写的",
  });
  // An edit to undefined is an edit, too: the save takes the field out of the document.
  state().updateProjectMeta({ genre: undefined });
  await state().saveProject();
  expect(await window.desktop.loadProjectMeta(project.path)).not.toHaveProperty("genre");
});

it("keeps refused details for the next save, and says why they were refused", async () => {
  await state().openProject(makeProject("长夜"));
  state().updateProjectMeta({ tone: "冷" });
  // `saveProject` throws this error and `flushDirty` turns it into its result. The details are not
  // marked as saved, so they stay for the next attempt.
  changed.saveProjectMeta = async () => ({ ok: false, error: "disk full" });
  expect(await state().flushDirty()).toEqual({ failed: [], error: "disk full" });
  expect(state().saveStatus).toBe("error");
  changed.saveProjectMeta = undefined;
  // Closing flushes again, now through the real method, and the tone that was refused goes out.
  expect(await state().closeProject()).toEqual({ closed: true, failed: [] });
  expect(state()).toMatchObject({ currentProject: null, saveStatus: "saved" });
  expect(loadLastProject()).toBeNull();
});

it("shows no save of the old project in the new one", async () => {
  const [first, second] = [makeProject("长夜"), makeProject("晴日")];
  await state().openProject(first);
  state().updateProjectMeta({ tone: "冷" });
  changed.saveProjectMeta = async () => {
    // Another road to the next project, which does not wait for this save.
    window.store.setState({ currentProject: second });
    return { ok: true };
  };
  await state().flushDirty();
  // On return the open path is not the one the flush began with, so "saving" goes back to "idle"
  // instead of "saved".
  expect(state().saveStatus).toBe("idle");
});

it("counts the words with all that was typed, and saves nothing for an author who saves by hand", async () => {
  const project = makeProject("长夜");
  await state().openProject(project);
  const chapter = typeInto(project, "001.md", "雨停了。");
  await state().refreshWordCount();
  // The count is four with the full stop included, and the file exists because counting flushes
  // first.
  expect([state().projectWordCount, readFileSync(chapter, "utf8")]).toEqual([4, "雨停了。"]);

  // Without auto-save nothing is flushed, so the count comes from the old file: still 4, though
  // the tab now holds eight characters.
  state().setPreferences({ autoSaveEnabled: false });
  state().updateFileContent(chapter, "雨停了。灯灭了。");
  await state().refreshWordCount();
  expect([state().projectWordCount, readFileSync(chapter, "utf8")]).toEqual([4, "雨停了。"]);
});

it("opens at the start what was open at the end, if it is still there", async () => {
  const project = { ...makeProject("长夜"), logline: "寻灯人" };
  await state().openProject(project);
  // A second store over the same desktop and local storage plays the next start of the window.
  const nextWindow = createAppStore(window.desktop);
  nextWindow.getState().restoreLastProject();
  // `restoreLastProject` returns before its probe of the folder is answered, so the state has to
  // be polled.
  await expect.poll(() => nextWindow.getState().currentProject).toEqual(project);

  // With the folder gone the probe answers false, and the record is cleared instead of opened.
  rmSync(project.path, { recursive: true });
  const laterWindow = createAppStore(window.desktop);
  laterWindow.getState().restoreLastProject();
  await expect.poll(loadLastProject).toBeNull();
  expect(laterWindow.getState().currentProject).toBeNull();
  clearLastProject();
});

it("a project on another disk comes back at the next start, too", async () => {
  const path = join(home, "外接盘", "雾江灯谱");
  makeSampleProject({ folder: path, chapters: 1 });
  window.application.platform.author.picksFolder = path;
  // The folder lies outside of the author's documents and comes in through the folder picker.
  await window.desktop.pickProjectDirectory();
  const project: ProjectRecord = { path, name: "雾江灯谱", type: "novel" };
  await state().openProject(project);
  // The registration puts the project on the list that `restore` asks for when its first probe of
  // the path is rejected.
  await window.desktop.ensureProjectRegistration({ name: project.name, type: "novel", localFingerprint: path });
  window.application.quit();

  // A new main process takes over, and `state()` reads from the new store from here on.
  window = await startStoreInMemory(home);
  persistLastProject(project);
  state().restoreLastProject();

  await expect.poll(() => state().currentProject?.path).toBe(path);
  await state().closeProject();
});
