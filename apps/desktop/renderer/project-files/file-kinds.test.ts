/*
 * Checks the extension and the kind of each name together, with dots in folder names, leading and
 * trailing dots, and capitals.
 */
import { expect, it } from "vitest";
import { getFileExtension, isDocxFileName, isImageFileName, isNeverText } from "./file-kinds";

it.each([
  ["第一章.md", "md", "text"],
  ["封面.v2.PNG", "png", "image"],
  ["大纲.DocX", "docx", "docx"],
  ["采访.MP4", "mp4", "never text"],
  ["LICENSE", "", "text"],
  [".gitignore", "", "text"],
  ["草稿.", "", "text"],
  ["雾港/卷一.旧稿/序", "", "text"],
])("%s is known by its extension", (name, extension, kind) => {
  // The never-text check comes first below; "text" is merely what remains.
  const known = isImageFileName(name) ? "image" : isDocxFileName(name) ? "docx" : "text";
  expect([getFileExtension(name), isNeverText(name) ? "never text" : known]).toEqual([extension, kind]);
});
