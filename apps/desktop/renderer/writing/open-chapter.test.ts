/*
 * Tests openChapter against a store in memory and real files in a temporary directory. Each test
 * starts with a newly created project and no toasts, and then checks the open tabs, the active
 * page and the number of notices.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../tests/support/store-in-memory";
import type { ChapterRecord } from "../store/chapter-files/chapter-record";
import { useToastStore } from "../store/toasts";
import { openChapter } from "./open-chapter";

// The window's store takes it over when it is loaded.
vi.hoisted(() => Object.assign(globalThis, { window: { brimelDesktop: {} } }));

let home: string;
let running: StoreInMemory;
let path: string;

beforeEach(async () => {
  // The real path is taken because a temporary directory can lie behind a symbolic link, and the
  // tests compare whole paths.
  home = realpathSync(mkdtempSync(join(tmpdir(), "open-chapter-")));
  running = await startStoreInMemory(home);
  path = await running.desktop.createProjectDirectory(undefined, "长夜");
  await running.store.getState().openProject({ path, name: "长夜", type: "novel" });
  // The toast store is shared by the tests, so notices of an earlier one would be counted here.
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  // The application quits before its directory is removed from under it.
  running.application.quit();
  rmSync(home, { recursive: true });
});

/**
 * Read anew at each call, since a state object kept from before would not show later changes.
 */
const state = () => running.store.getState();
/**
 * Sets no wordCount, so a missing file counts as a chapter not yet begun and opens empty.
 */
const chapter = (sortOrder: number, contentFile: string): ChapterRecord => ({
  id: `c${sortOrder}`,
  title: "",
  sortOrder,
  status: "draft",
  sections: [{ id: "s", sortOrder: 0, contentFile }],
});

it("opens the last chapter where it ends, and a tab that is open keeps its text", async () => {
  writeFileSync(join(path, "002.md"), "# 灯\n\n灯灭了。\n");
  // An interlude counts as the chapter before which it stands.
  running.store.setState({ novelChapters: [chapter(0, "001.md"), chapter(1, "001.5.md"), chapter(1, "002.md")] });
  await openChapter(running.store);
  expect(state()).toMatchObject({
    activeFilePath: `${path}/002.md`,
    openFiles: [{ name: "002.md", content: "# 灯\n\n灯灭了。\n", reveal: { line: 3, column: 5 } }],
  });
  // Changes the tab but not the file, so the last check would fail if the text were read from disk
  // again.
  state().updateFileContent(`${path}/002.md`, "灯又亮了。");
  await openChapter(running.store, chapter(0, "001.md"));
  await openChapter(running.store);
  expect(state()).toMatchObject({
    activeFilePath: `${path}/002.md`,
    openFiles: [{ content: "灯又亮了。" }, { name: "001.md", content: "" }],
  });
});

it("shows the outline instead of an empty tab when there is nothing to open or it cannot be read", async () => {
  await openChapter(running.store);
  expect(state()).toMatchObject({ activePage: "outline", openFiles: [] });
  expect(useToastStore.getState().toasts).toHaveLength(1);

  // Leaves the outline first, so that finding it active again proves the second call went there.
  state().setActivePage("writing");
  // A directory under the file's name exists but yields no text. That leads to the outline without
  // a further notice, so the count stays at one.
  mkdirSync(join(path, "001.md"));
  await openChapter(running.store, chapter(0, "001.md"));
  expect(state()).toMatchObject({ activePage: "outline", openFiles: [] });
  expect(useToastStore.getState().toasts).toHaveLength(1);
});

it("opens no empty tab for a written chapter whose file another program has renamed", async () => {
  // The file was never written, yet a wordCount of 9 says that it had words: a notice appears and
  // no tab opens.
  const { sections, ...renamed } = chapter(0, "001.md");
  await openChapter(running.store, { ...renamed, sections: sections.map((one) => ({ ...one, wordCount: 9 })) });
  expect(state().openFiles).toEqual([]);
  expect(useToastStore.getState().toasts).toHaveLength(1);
});
