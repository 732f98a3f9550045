/*
 * Reads the imports of two source trees as text and fails when folders at a given depth depend on
 * each other in a cycle. One function builds a map from each folder to the folders it imports; the
 * other peels that map until it stops shrinking. What remains are the cycles and the folders that
 * lead into them.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";

const repository = fileURLToPath(new URL("../..", import.meta.url));

/** Each folder of `base` that lies `depth` levels down, with the folders that its files import. */
function importsBetweenFolders(base: string, depth: number): Map<string, Set<string>> {
  const folders = new Map<string, Set<string>>();
  const folderOf = (file: string) => relative(base, file).split("/").slice(0, depth).join("/");
  for (const entry of readdirSync(base, { recursive: true, encoding: "utf8" })) {
    // With depth 1, `index.ts` has one part and is skipped, while `tools/index.ts` has two and
    // belongs to `tools`.
    if (!/\.tsx?$/.test(entry) || /\.test\.tsx?$/.test(entry) || entry.split("/").length <= depth) continue;
    const file = join(base, entry);
    const imported = folders.get(folderOf(file)) ?? new Set();
    folders.set(folderOf(file), imported);
    for (const [, path = ""] of readFileSync(file, "utf8").matchAll(/(?:from|import\() ?"(\.[^"]+)"/g)) {
      const target = relative(base, join(dirname(file), path));
      if (!target.startsWith("..") && target.split("/").length > depth) imported.add(folderOf(join(base, target)));
    }
    // An import within the folder is no circle, and left in, it would keep the folder from ever
    // being peeled off.
    imported.delete(folderOf(file));
  }
  return folders;
}

/** The folders that are left when those without open imports are taken away again and again. */
function foldersInCircles(folders: Map<string, Set<string>>): string[] {
  const left = new Map(folders);
  // Starting at -1 makes the first pass run even for an empty map.
  for (let before = -1; before !== left.size; ) {
    before = left.size;
    for (const [folder, imported] of left) if (![...imported].some((name) => left.has(name))) left.delete(folder);
  }
  return [...left].map(([folder, imported]) => `${folder} → ${[...imported].filter((name) => left.has(name))}`);
}

it.each([
  ["packages/desktop-agent/src", 1],
  ["apps/desktop/shell/main", 2],
])("folders of %s never import each other in a circle", (base, depth) => {
  expect(foldersInCircles(importsBetweenFolders(join(repository, base), depth))).toEqual([]);
});
