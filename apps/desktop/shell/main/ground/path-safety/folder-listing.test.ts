import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { readDirectoryRecursive } from "./folder-listing";

const project = mkdtempSync(join(tmpdir(), "folder-listing-"));
afterAll(() => rmSync(project, { recursive: true }));

it("shows folders first, and of a large folder the beginning", () => {
  for (const folder of ["chapters", "assets/images", ".git", "node_modules"]) {
    mkdirSync(join(project, folder), { recursive: true });
  }
  writeFileSync(join(project, "a.md"), "");
  for (let chapter = 0; chapter < 700; chapter++) {
    writeFileSync(join(project, "chapters", `${String(chapter).padStart(3, "0")}.md`), "");
    writeFileSync(join(project, "chapters", `.hidden-${chapter}`), "");
  }
  const [assets, chapters, ...others] = readDirectoryRecursive(project, project, 2);
  expect(assets).toEqual({
    name: "assets",
    path: "/assets",
    isDir: true,
    children: [{ name: "images", path: "/assets/images", isDir: true, children: [] }],
  });
  expect(others).toEqual([{ name: "a.md", path: "/a.md", isDir: false }]);
  expect(chapters?.children).toHaveLength(500);
  expect(chapters?.children?.at(-1)?.path).toBe("/chapters/499.md");
  expect(readDirectoryRecursive(join(project, "missing"), project, 5)).toEqual([]);
});
