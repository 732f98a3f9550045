/*
 * Runs saveVersion on a store whose file writes can be made to fail, and judges it by what git
 * holds afterwards. The first test follows typed text into a commit, then makes saving and tagging
 * fail in turn. The second commits a chapter whose file is already closed, opens the project again
 * and expects nothing left to commit. Each test has its own temporary home and its own running
 * application.
 */
import { mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { makeSampleProject } from "../../../../../tests/support/sample-project";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { useToastStore } from "../toasts";
import { installProjectSubscription } from "./project-subscription";
import { saveVersion } from "./save-version";

let home: string;
let running: StoreInMemory;
/**
 * Read at every write, so a test can flip it midway. While it is true, writeFile answers false and
 * the desktop's own writer is not reached.
 */
let isDiskFull: boolean;

beforeEach(async () => {
  isDiskFull = false;
  // The temporary directory can lie behind a symbolic link, as on macOS; resolving it first gives
  // every path below one spelling.
  home = realpathSync(mkdtempSync(join(tmpdir(), "save-version-")));
  running = await startStoreInMemory(home, (desktop) => ({
    writeFile: async (path, content) => !isDiskFull && desktop.writeFile(path, content),
  }));
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  running.application.quit();
  rmSync(home, { recursive: true });
});

it("records what was just typed, and makes no version without it", async () => {
  const { store, desktop } = running;
  // Without a project the answer is false before anything is saved, and no toast is shown: the
  // list at the end holds two messages, not three.
  expect(await saveVersion(store, "没有项目")).toBe(false);
  const path = await desktop.createProjectDirectory(undefined, "长夜");
  await desktop.gitInit(path);
  await store.getState().openProject({ path, name: "长夜", type: "novel" });
  const type = (text: string) => store.getState().updateFileContent(`${path}/001.md`, text);
  store.getState().openFile(`${path}/001.md`, "001.md", "");

  type("雨停了。");
  expect(await saveVersion(store, "初稿", "draft-1")).toBe(true);
  const [version] = await desktop.gitLog(path);
  expect(version?.message).toBe("初稿");
  expect(await desktop.gitFileAtCommit(path, version?.oid ?? "", "001.md")).toBe("雨停了。");

  type("灯灭了。");
  isDiskFull = true;
  // The flush fails, so saveUnsavedWork throws before gitCreateNode is reached.
  expect(await saveVersion(store, "二稿")).toBe(false);
  isDiskFull = false;
  // The text can be saved now, but the tag already belongs to the first version. This failure
  // comes from making the version itself, and the log still has one entry.
  expect(await saveVersion(store, "二稿", "draft-1")).toBe(false);
  expect(await desktop.gitLog(path)).toHaveLength(1);
  expect(useToastStore.getState().toasts.map(({ message }) => message)).toEqual([
    expect.stringContaining("001.md"),
    expect.stringContaining("draft-1"),
  ]);
});

it("leaves nothing behind that opening the project again would change", async () => {
  const { store, desktop } = running;
  installProjectSubscription(store);
  const path = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder: path, chapters: 3, charactersPerChapter: 60 });
  await desktop.gitInit(path);
  const open = async () => {
    await store.getState().openProject({ path, name: "长夜", type: "novel" });
    await expect.poll(() => store.getState().projectDocumentHydrated, { timeout: 10_000 }).toBe(true);
    await store.getState().whenChaptersWritten();
  };
  await open();
  const chapter = () => store.getState().novelChapters[1]?.sections[0];
  const file = `${path}/${chapter()?.contentFile}`;
  const text = (await desktop.readFile(file)) ?? "";
  const length = chapter()?.wordCount ?? 0;
  store.getState().openFile(file, "002.md", text);
  store.getState().updateFileContent(file, `${text}雨停了。`);
  // Saved and closed beforehand, so saveVersion finds nothing unsaved and has to bring the
  // chapter's length up to date by itself.
  await store.getState().flushDirty();
  store.getState().closeFile(file);

  expect(await saveVersion(store, "初稿")).toBe(true);
  await store.getState().closeProject();
  await open();
  // The four characters added above, full stop included.
  expect(chapter()?.wordCount).toBe(length + 4);
  // A length written after the commit would show up here as a changed file.
  expect(await desktop.gitStatusCount(path)).toBe(0);
});
