/*
 * Runs `collectChapters` against a real store and a desktop that reads from a plain record. It
 * checks order, unsaved text and line ends, and which unreadable files must stop the export.
 */
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../../store/app-store";
import { collectChapters } from "./collect-chapters";

const section = (contentFile: string, sortOrder = 0) => ({ id: contentFile, title: "", sortOrder, contentFile });

it("reads the chapters in their order, with what is typed, and leaves none out unseen", async () => {
  installLocalStorage();
  // Null means a file that exists but cannot be read: `pathExists` finds its key, while `readFile`
  // gives null. A path without a key does not exist at all.
  const files: Record<string, string | null> = {
    "D:/长夜/a.md": "甲\r\n乙",
    "D:/长夜/b.md": "旧",
    "D:/长夜/bad.md": null,
  };
  const desktop = {
    readFile: async (path: string) => files[path] ?? null,
    pathExists: async (path: string) => path in files,
  } as unknown as BrimelDesktop;
  const store = createAppStore(desktop);
  // No project has been set yet, which gives no chapters and no error.
  expect(await collectChapters(store.getState, desktop)).toEqual([]);

  const chapter = (title: string, sortOrder: number, ...sections: ReturnType<typeof section>[]) =>
    ({ id: title, title, sortOrder, sections }) as never;
  // Chapters and sections are deliberately out of order, and the project's path has backslashes
  // while the record's keys have slashes.
  store.setState({
    resolvedLocale: "zh-CN",
    currentProject: { path: "D:\\长夜", name: "长夜", type: "novel" },
    novelChapters: [chapter("二", 2, section("missing.md")), chapter("一", 1, section("b.md", 1), section("a.md", 0))],
  });
  store.getState().openFile("D:/长夜/b.md", "b.md", "旧");
  // The tab now differs from the disk, and the typed "新" has to win over the stored "旧".
  store.getState().updateFileContent("D:/长夜/b.md", "新");
  // Sections are joined by an empty line and "\r\n" becomes "\n". The file of "二" does not exist
  // and has no word count, so its chapter stays, with an empty body.
  expect(await collectChapters(store.getState, desktop)).toEqual([
    { title: "一", body: "甲\n乙\n\n新" },
    { title: "二", body: "" },
  ]);

  store.setState({ novelChapters: [chapter("三", 3, section("bad.md"))] });
  await expect(collectChapters(store.getState, desktop)).rejects.toThrow("打开文档失败：bad.md");

  // Does not exist either, but its 3000 counted words show that text was lost, so this one must
  // reject.
  const isGone = { ...section("gone.md"), wordCount: 3000 };
  store.setState({ novelChapters: [chapter("四", 4, isGone)] });
  await expect(collectChapters(store.getState, desktop)).rejects.toThrow("打开文档失败：gone.md");
});
