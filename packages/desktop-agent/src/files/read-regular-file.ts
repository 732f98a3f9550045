import { readFileSync, statSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";

// Whoever made a project's folder may have put a pipe or a link to a device in it: reading one never ends.

export async function readRegularFile(path: string): Promise<Buffer> {
  if (!(await stat(path)).isFile()) throw new Error(`Not a regular file: ${path}`);
  return readFile(path);
}

export function readRegularFileSync(path: string): Buffer {
  if (!statSync(path).isFile()) throw new Error(`Not a regular file: ${path}`);
  return readFileSync(path);
}
