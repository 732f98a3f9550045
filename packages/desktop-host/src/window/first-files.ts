import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";

/** Hands out a file's text for the browser, if it was read ahead and nobody has taken it yet. */
export type FirstFiles = (path: string) => Promise<string> | undefined;

/**
 * Begins to read what the page asks for at once. The main process has nothing else to do until the browser is up, and
 * everything to do afterwards.
 */
export function readFirstFiles(dir: string): FirstFiles {
  const page = readFileSync(join(dir, "index.html"), "utf8");
  const names = [...page.matchAll(/ (?:src|href)="([^":]+)"/g)].map(([, name = ""]) => name);
  const files = new Map(["index.html", ...names].map((name) => [join(dir, name), readFile(join(dir, name), "base64")]));
  // Whoever takes a file hears why it cannot be read.
  for (const file of files.values()) file.catch(() => undefined);
  return (path) => {
    const file = files.get(path);
    files.delete(path);
    return file;
  };
}
