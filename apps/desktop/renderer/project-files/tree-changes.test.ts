/*
 * Tries the tree's changes and the opening of files on a real temporary folder, with the app store
 * running on top of it. Before each test a project with one chapter is made, opened and listed,
 * since the changes work on that listing. The tests then compare four things: the files on the
 * disk, the open tabs, the paths read as text, and the messages told to the author. Stores for
 * toasts and confirmations are shared by the whole module, so state left there would reach the
 * next test.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import { useConfirmStore } from "../shell/dialogs/request-confirm";
import { registerEditorContentFlush } from "../store/file-tabs/editor-flush";
import { useToastStore } from "../store/toasts";
import { openProjectFile } from "./open-project-file";
import { createTreeChanges, type TreeChanges } from "./tree-changes";
import { findNode } from "./tree-entries";
import { createTreeListing } from "./tree-listing";

let home: string;
let folder: string;
let running: StoreInMemory;
let listing: ReturnType<typeof createTreeListing>;
let changes: TreeChanges;
let reads: string[];

beforeEach(async () => {
  // The temporary directory may be reached through a link; the real path keeps later comparisons
  // of path beginnings exact.
  home = realpathSync(mkdtempSync(join(tmpdir(), "tree-changes-")));
  reads = [];
  running = await startStoreInMemory(home, ({ readFile }) => ({
    readFile(path) {
      // Notes each path without the project folder and its slash. `folder` must be set before the
      // first read, as it is below.
      reads.push(path.slice(folder.length + 1));
      return readFile(path);
    },
  }));
  folder = await running.desktop.createProjectDirectory(undefined, "长夜");
  mkdirSync(join(folder, "卷一"));
  writeFileSync(join(folder, "卷一", "001.md"), "雨停了。");
  await running.store.getState().openProject({ path: folder, name: "长夜", type: "novel" });
  listing = createTreeListing(running.store);
  changes = createTreeChanges(running.store, listing);
  await listing.getState().showProject();
  // The expected messages are Chinese, so the language is fixed here and not left to the machine.
  running.store.setState({ resolvedLocale: "zh-CN" });
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  running.application.quit();
  rmSync(home, { recursive: true });
});

const told = () => useToastStore.getState().toasts.map(({ message }) => message);
const openTabs = () =>
  running.store.getState().openFiles.map(({ path, content }) => [path.slice(folder.length), content]);

it("takes open and unsaved files along when their folder gets another name", async () => {
  const { getState } = running.store;
  await openProjectFile(running.store, `${folder}/卷一/001.md`);
  // The new words exist only in the tab, so the rename has to carry over the content as well as
  // the path.
  getState().updateFileContent(`${folder}/卷一/001.md`, "灯灭了。");
  expect(await changes.rename("/卷一", " 第一卷 ")).toBe(true);
  expect(openTabs()).toEqual([["/第一卷/001.md", "灯灭了。"]]);
  // Saving after the rename must write to the new place. A write to the old path would bring the
  // former folder back, which the last line rules out.
  await getState().flushDirty();
  expect(readFileSync(join(folder, "第一卷", "001.md"), "utf8")).toBe("灯灭了。");
  expect(existsSync(join(folder, "卷一"))).toBe(false);
});

it("keeps the last words of a deleted file in the history, also where another program has just written", async () => {
  await running.desktop.saveProjectMeta(folder, { name: "长夜" });
  await openProjectFile(running.store, `${folder}/卷一/001.md`);
  running.store.getState().updateFileContent(`${folder}/卷一/001.md`, "灯灭了。");
  // Now the disk differs from what the tab was opened with, and the tab has unsaved words of its
  // own.
  writeFileSync(join(folder, "卷一", "001.md"), "别人写的。");
  // Plays an editor that still hands over words after the folder has gone. While the folder exists
  // it adds nothing, so the two texts expected in the history come from different moments.
  const leaveEditor = registerEditorContentFlush(() => {
    const isGone = !existsSync(join(folder, "卷一"));
    if (isGone) running.store.getState().updateFileContent(`${folder}/卷一/001.md`, "灯灭了。她还在写。");
  });
  const deleted = changes.remove({ path: "/卷一", name: "卷一", isDir: true });
  // The removal waits for the author's consent. It has to be given before the promise is awaited,
  // or the test would hang.
  useConfirmStore.getState().resolveConfirm(true);
  await deleted;
  leaveEditor();
  expect([existsSync(join(folder, "卷一")), openTabs()]).toEqual([false, []]);
  const versions = join(folder, ".brimel/history/卷一/001.md");
  const kept = () => readdirSync(versions).map((name) => readFileSync(join(versions, name), "utf8"));
  // The versions may reach the disk after the removal has ended, so the folder is polled. Other
  // versions may be there too.
  await expect.poll(kept).toEqual(expect.arrayContaining(["灯灭了。", "灯灭了。她还在写。"]));
});

it("refuses a name that cannot be, and says why", async () => {
  // Written after the listing was read, so the tree doesn't know of this file.
  writeFileSync(join(folder, "未列出.md"), "雨。");
  expect(await changes.create("/", "卷一", true)).toBe(false);
  expect(await changes.create("/", "他是谁?.md", false)).toBe(false);
  expect(await changes.rename("/卷一/001.md", ".md"), "a hidden file").toBe(false);
  // True lets the name field close, although nothing was made. The failure is told, no tab opens,
  // and the words on the disk stay as they were.
  expect(await changes.create("/", "未列出.md", false), "the disk knows more than the tree").toBe(true);
  expect(told()).toEqual([
    expect.stringContaining("名称不能包含"),
    expect.stringContaining("名称不能包含"),
    expect.stringContaining("新建失败"),
  ]);
  expect(openTabs()).toEqual([]);
  expect(readFileSync(join(folder, "未列出.md"), "utf8")).toBe("雨。");
});

it("knows the folders of every work by the names that it shows, keeps those, and makes chapters there", async () => {
  // The shown name "章节" makes the folder "chapters" on the disk, which is why "Chapters" is
  // refused next.
  expect(await changes.create("/", "章节", true)).toBe(true);
  expect(await changes.create("/", "Chapters", true)).toBe(false);
  // The dot in "第1.5章" is no extension: the chapter still gets ".md", and keeps it when it is
  // renamed to "第2章". A name with ".txt" stays as typed.
  expect(await changes.create("/chapters", "第1.5章", false)).toBe(true);
  expect(await changes.rename("/chapters/第1.5章.md", "第2章")).toBe(true);
  expect(await changes.create("/chapters", "提纲.txt", false)).toBe(true);
  for (const name of ["settings", "scenes"]) mkdirSync(join(folder, name));
  // The answer is true, so the field closes, but the folder keeps its name and the author is told
  // why. "scenes" isn't among the kept folders and really is renamed.
  expect(await changes.rename("/chapters", "正文")).toBe(true);
  expect(await changes.rename("/settings", "世界观")).toBe(true);
  expect(readdirSync(join(folder, "chapters")).sort()).toEqual(["提纲.txt", "第2章.md"]);
  expect(await changes.rename("/scenes", "场记")).toBe(true);
  expect([existsSync(join(folder, "settings")), existsSync(join(folder, "场记"))]).toEqual([true, true]);
  const kept = ["章节", "设定"].map((name) => `“${name}”在每部作品里都叫这个名字，不能改名`);
  expect(told()).toEqual([expect.stringContaining("已存在"), ...kept]);
});

it("imports any number of files, and says when one did not arrive", async () => {
  const sources = Array.from({ length: 130 }, (_, at) => join(home, `采访 ${at}.md`));
  for (const path of sources) writeFileSync(path, "雨。");
  await changes.importFiles("/卷一", [...sources, join(home, ".hidden")]);
  // The 130 imported files and the chapter from the setup make 131. The hidden path adds neither a
  // file nor a message.
  expect(readdirSync(join(folder, "卷一"))).toHaveLength(131);
  // The listing already shows the new files, without a refresh asked for by the test.
  expect(findNode(listing.getState().tree, "/卷一")?.children).toHaveLength(131);
  expect(told()).toEqual([]);
  await changes.importFiles("/", [join(home, "没有这个.md")]);
  expect(told()).toEqual([expect.stringContaining("导入失败")]);
});

it("says how the files of an old manuscript become chapters", async () => {
  const manuscript = join(home, "第1章.txt");
  writeFileSync(manuscript, "雨。");
  mkdirSync(join(folder, "chapters"), { recursive: true });
  await changes.importFiles("/卷一", [manuscript]);
  // The same file brings no advice in another folder; only an import into "chapters" does.
  expect(told()).toEqual([]);
  await changes.importFiles("/chapters", [manuscript]);
  const volume = join(home, "第一卷");
  mkdirSync(volume);
  await changes.importFiles("/chapters", [volume]);
  // Each case has its own advice: a text file should become .md, and the chapters in a folder
  // should be moved out of it.
  expect(told()).toEqual([expect.stringContaining("改成 .md"), expect.stringContaining("移出来")]);
});

it("opens no file as if it were empty, and never reads a film", async () => {
  writeFileSync(join(folder, "空.md"), "");
  writeFileSync(join(folder, "坏.docx"), "no Word file");
  for (const name of ["空.md", "没有.md", "坏.docx", "访谈.mp4", "卷一/001.md"]) {
    await openProjectFile(running.store, `${folder}/${name}`);
  }
  // An empty file opens, because its text is "" and not null. The missing file and the broken
  // document leave no tab, and the film has one without content.
  expect(openTabs()).toEqual([
    ["/空.md", ""],
    ["/访谈.mp4", ""],
    ["/卷一/001.md", "雨停了。"],
  ]);
  // Neither the Word file nor the film goes through `readFile`.
  expect(reads).toEqual(["空.md", "没有.md", "卷一/001.md"]);
  expect(told()).toEqual([expect.stringContaining("没有.md"), expect.stringContaining("坏.docx")]);

  // The file has a tab already, so it comes to the front with the new place to show, and the
  // number of tabs stays three.
  await openProjectFile(running.store, `${folder}/空.md`, { line: 3, text: "灯" });
  expect(running.store.getState()).toMatchObject({
    activeFilePath: `${folder}/空.md`,
    openFiles: [{ reveal: { line: 3, text: "灯" } }, {}, {}],
  });
});
