/*
 * Runs the reader against real files, in a new temporary folder for each test, and checks which
 * readings it keeps and which problem it names when there is no project to return. The reader's
 * last parsed file outlives a single test, but it is told by a path that differs from folder to
 * folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { atomicWriteFileSync } from "./atomic-write";
import { readProjectDocument } from "./project-document-reader";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "project-document-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

test("parses a changed file once, also when its length and time stay the same", async () => {
  const file = join(folder, "project.yaml");
  atomicWriteFileSync(file, "\uFEFFmeta: { name: 长夜 }");
  const first = await readProjectDocument(folder);
  expect(first).toEqual({ project: { meta: { name: "长夜" } } });
  // The same object, not an equal one: a second parse would build a new record and fail here.
  expect(await readProjectDocument(folder)).toBe(first);

  // Both names take six bytes in UTF-8, so the size does not tell the two texts apart.
  atomicWriteFileSync(file, "\uFEFFmeta: { name: 白昼 }");
  expect(await readProjectDocument(folder)).toEqual({ project: { meta: { name: "白昼" } } });
});

// Undefined means that no file is written at all, while the empty text makes an empty file.
test.each([
  ["missing", undefined],
  ["not YAML", "meta: [1"],
  ["not a mapping", "- 1"],
  ["not a mapping", ""],
])("tells that the document is %s", async (problem, text) => {
  if (text !== undefined) writeFileSync(join(folder, "project.yaml"), text);
  expect(await readProjectDocument(folder)).toMatchObject({ problem });
});

test("a folder in the document's place is unreadable", async () => {
  mkdirSync(join(folder, "project.yaml"));
  expect(await readProjectDocument(folder)).toMatchObject({ problem: "unreadable" });
});
