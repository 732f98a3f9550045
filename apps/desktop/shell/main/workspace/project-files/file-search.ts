import { closeSync, openSync, readFileSync, readSync } from "node:fs";
import { basename, join, relative } from "node:path";
import { decodeFileToUtf8, sniffBomlessUtf16 } from "@tessary/desktop-agent";
import type { SearchHit } from "@tessary/shared-contracts";
import { openFolder, type WalkedFolder } from "./folder-walk";
import { startLineMatcher } from "./line-matcher";

const MAX_QUERY_LENGTH = 1000;
const DEFAULT_MAX_RESULTS = 50;
const HEAD_BYTES = 4096;

export interface ProjectSearch {
  results: SearchHit[];
  /** Entries that could not be looked into. */
  skipped: number;
}

export async function searchProjectFiles(...search: Parameters<typeof searchProjectFilesWithStats>) {
  return (await searchProjectFilesWithStats(...search)).results;
}

/**
 * The lines of a project's files that match `query`, a regular expression in any letter case. `globPattern` is "*" and
 * the end of the file names to look at, such as "*.md".
 */
export async function searchProjectFilesWithStats(
  projectDir: string,
  query: unknown,
  maxResults = DEFAULT_MAX_RESULTS,
  globPattern = "",
): Promise<ProjectSearch> {
  const matcher = startLineMatcher(compileQuery(query));
  const nameEnd = globPattern.replace("*", "");
  const search: ProjectSearch = { results: [], skipped: 0 };
  try {
    for (const file of filesBelow(projectDir, projectDir, search)) {
      if (search.results.length >= maxResults) break;
      const text = basename(file).endsWith(nameEnd) ? readSearchableText(file) : undefined;
      if (text === undefined) continue;
      const lines = await matcher.matchingLines(text, maxResults - search.results.length);
      search.results.push(...lines.map((line) => ({ path: relative(projectDir, file), ...line })));
    }
  } finally {
    await matcher.stop();
  }
  return search;
}

function compileQuery(query: unknown): RegExp {
  if (typeof query !== "string" || query === "") throw new Error("search: query must be a non-empty string");
  if (query.length > MAX_QUERY_LENGTH) throw new Error(`search: query too long (max ${MAX_QUERY_LENGTH} chars)`);
  try {
    return new RegExp(query, "i");
  } catch (error) {
    throw new Error(`search: invalid regular expression: ${(error as Error).message}`);
  }
}

/** Counts what it has to leave out while it goes. */
function* filesBelow(projectDir: string, dir: string, search: ProjectSearch): Generator<string> {
  let folder: WalkedFolder;
  try {
    folder = openFolder(projectDir, dir);
  } catch {
    search.skipped++;
    return;
  }
  search.skipped += folder.skipped;
  for (const entry of folder.entries) {
    const path = join(dir, entry.name);
    if (entry.isFile()) yield path;
    else if (entry.isDirectory() && entry.name !== "node_modules") yield* filesBelow(projectDir, path, search);
  }
}

/** Nothing for pictures, books and other files without lines, of which only the beginning is read. */
function readSearchableText(file: string): string | undefined {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(file, "r");
    const buffer = Buffer.alloc(HEAD_BYTES);
    const head = buffer.subarray(0, readSync(descriptor, buffer));
    if (!isText(head)) return undefined;
    return decodeFileToUtf8(Buffer.concat([head, readFileSync(descriptor)]));
  } catch {
    return undefined;
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

function isText(head: Buffer): boolean {
  if (head.toString("latin1", 0, 5) === "%PDF-") return false;
  const isMarkedUtf16 = ["\xff\xfe", "\xfe\xff"].includes(head.toString("latin1", 0, 2));
  return !head.includes(0) || isMarkedUtf16 || sniffBomlessUtf16(head) !== undefined;
}
