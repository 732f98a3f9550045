/*
 * Lists a real temporary folder that both tests share and that is removed after the last one. The
 * second test adds its book beside the files of the first, so it lists only folders inside the
 * book.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { readDirectoryRecursive } from "./folder-listing";

const project = mkdtempSync(join(tmpdir(), "folder-listing-"));
afterAll(() => rmSync(project, { recursive: true }));

it("shows folders first, and of a large folder the beginning", () => {
  for (const folder of ["notes", "assets/images", ".git", "node_modules"]) {
    mkdirSync(join(project, folder), { recursive: true });
  }
  writeFileSync(join(project, "a.md"), "");
  for (let note = 0; note < 700; note++) {
    writeFileSync(join(project, "notes", `${String(note).padStart(3, "0")}.md`), "");
    writeFileSync(join(project, "notes", `.hidden-${note}`), "");
  }
  // Two levels reach "images", but the call for its content starts at depth 2 and returns an empty
  // list.
  const [assets, notes, ...others] = readDirectoryRecursive(project, project, 2);
  expect(assets).toEqual({
    name: "assets",
    path: "/assets",
    isDir: true,
    children: [{ name: "images", path: "/assets/images", isDir: true, children: [] }],
  });
  expect(others).toEqual([{ name: "a.md", path: "/a.md", isDir: false }]);
  expect(notes?.children).toHaveLength(500);
  // The 700 hidden files are dropped before the cut, so they take none of the 500 places: 000 to
  // 499 remain.
  expect(notes?.children?.at(-1)?.path).toBe("/notes/499.md");
  expect(readDirectoryRecursive(join(project, "missing"), project, 5)).toEqual([]);
});

it("shows all chapters of a long book, in its project and alone", () => {
  const book = join(project, "book");
  const chapters = join(book, "chapters");
  mkdirSync(chapters, { recursive: true });
  for (let chapter = 0; chapter < 700; chapter++) writeFileSync(join(chapters, `${chapter}.md`), "");
  // Here "chapters" lies at depth 1, in the next line at depth 0. Both lift the limit of 500.
  expect(readDirectoryRecursive(book, book, 2)[0]?.children).toHaveLength(700);
  expect(readDirectoryRecursive(chapters, chapters, 1)).toHaveLength(700);
});
