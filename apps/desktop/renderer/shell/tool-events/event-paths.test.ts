/*
 * Checks that full and relative paths are both recognised, and that case counts in the folder's
 * name but not in the extension.
 */
import { expect, it } from "vitest";
import { isChapterMarkdownPath } from "./event-paths";

it.each([
  ["chapters/003.md", true],
  ["/chapters/x.MD", true],
  ["C:\\书\\chapters\\x.md", true],
  ["Chapters/x.md", false],
  ["chapters/notes.txt", false],
  ["notes/chapters/x.md", false],
])("knows whether %s is a chapter", (path, isChapter) => {
  expect(isChapterMarkdownPath(path, "C:/书/")).toBe(isChapter);
});
