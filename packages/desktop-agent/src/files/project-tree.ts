/*
 * Lists a folder as indented text, with the contents of each folder right below its name. The walk
 * gathers all lines down to the given depth before they are cut, so the limit shortens the result
 * but not the reading.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

const MAX_LINES = 80;
const byName = new Intl.Collator().compare;

/** The project's files at a glance, without the hidden ones. */
export async function getProjectTree(projectPath: string, maxDepth = 2): Promise<string> {
  return (await treeLines(projectPath, maxDepth, "")).slice(0, MAX_LINES).join("\n");
}

async function treeLines(folder: string, levelsBelow: number, indent: string): Promise<string[]> {
  // A folder that cannot be read counts as empty and keeps its own line.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const visible = entries.filter(({ name }) => !name.startsWith("."));
  visible.sort((one, other) => byName(one.name, other.name));

  const lines: string[] = [];
  for (const entry of visible) {
    lines.push(`${indent}${entry.name}${entry.isDirectory() ? "/" : ""}`);
    // With a depth of 2, "a/b/c" is listed but nothing inside "c".
    if (entry.isDirectory() && levelsBelow > 0) {
      lines.push(...(await treeLines(join(folder, entry.name), levelsBelow - 1, `${indent}  `)));
    }
  }
  return lines;
}
