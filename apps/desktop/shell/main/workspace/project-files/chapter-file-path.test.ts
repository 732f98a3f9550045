/*
 * Checks against a table of paths which files count as a project's chapters on each platform.
 */
import { expect, it } from "vitest";
import { chapterIdOfChapterFilePath } from "./chapter-file-path";

// On darwin the folder's case is ignored, yet `ch01.MD` gives undefined, because the ending must
// be exactly `.md`.
it.each<[path: string, root: string, platform: NodeJS.Platform, chapterId: string | undefined]>([
  ["/长夜/chapters/第01章.md", "/长夜/", "linux", "第01章"],
  ["C:\\长夜\\Chapters\\CH01.md", "c:\\长夜", "win32", "CH01"],
  ["/长夜/Chapters/ch01.md", "/长夜", "linux", undefined],
  ["/长夜/chapters/旧稿/ch01.md", "/长夜", "linux", undefined],
  ["/长夜/chapters/.md", "/长夜", "linux", undefined],
  ["/长夜/chapters/ch01.MD", "/长夜", "darwin", undefined],
  ["/长夜二/chapters/ch01.md", "/长夜", "linux", undefined],
])("%s in %s on %s is the chapter %s", (path, root, platform, chapterId) => {
  expect(chapterIdOfChapterFilePath(path, root, platform)).toBe(chapterId);
});
