import { isUtf8 } from "node:buffer";
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { join, relative } from "node:path";
import { decodeFileToUtf8, sniffBomlessUtf16 } from "@tessary/desktop-agent";
import type { SearchHit } from "@tessary/shared-contracts";
import type { TextJob } from "../../ground/text-thread/text-job";
import { openFolder, type WalkedFolder } from "./folder-walk";

export interface FileSearch {
  projectDir: string;
  /** A valid regular expression, for single lines in any letter case. */
  query: string;
  /** What the names of the files end in. */
  nameEnd: string;
  maxResults: number;
  /** By path: texts that are searched in place of what their files hold. */
  typedTexts?: ReadonlyMap<string, string>;
}

export interface ProjectSearch {
  results: SearchHit[];
  /** Entries that could not be looked into. */
  skipped: number;
}

/**
 * Reads and searches all files where the whole text of a novel is near. Some expressions take years on a single long line:
 * whoever asks sets a limit.
 */
export const searchFilesJob: TextJob<FileSearch, ProjectSearch> = {
  name: "search files",
  *answers({ projectDir, query, nameEnd, maxResults, typedTexts }) {
    const expression = new RegExp(query, "i");
    const phrase = findNeededPhrase(query);
    const search: ProjectSearch = { results: [], skipped: 0 };
    const { results } = search;
    for (const file of filesBelow(projectDir, projectDir, nameEnd, search)) {
      if (results.length >= maxResults) break;
      const path = relative(projectDir, file);
      const text = typedTexts?.get(path.replaceAll("\\", "/")) ?? readSearchableText(file, phrase);
      if (text === undefined) continue;
      for (const [at, line] of text.split("\n").entries()) {
        const match = expression.exec(line);
        if (match) results.push({ path, line: at + 1, ...foundIn(line, match) });
        if (results.length >= maxResults) break;
      }
    }
    yield search;
  },
};

function foundIn(
  line: string,
  { index, 0: { length } }: RegExpExecArray,
): Pick<SearchHit, "column" | "text" | "match"> {
  const text = line.trim();
  const placeInText = (place: number) =>
    Math.min(Math.max(place - (line.length - line.trimStart().length), 0), text.length);
  return { column: index + 1, text, match: { start: placeInText(index), end: placeInText(index + length) } };
}

/** The longest run of characters that every match has, as it stands in a file. Letters of two cases are in none. */
function findNeededPhrase(query: string): Buffer | undefined {
  if (/[\\|()[\]]/.test(query)) return undefined;
  const parts = query.replace(/.(?:[*+?]|\{\d+(?:,\d*)?\})/gu, "\n").split(/[\n^$.*+?{}]/);
  const [longest] = parts
    .filter((part) => part.toLowerCase() === part.toUpperCase())
    .sort((one, other) => other.length - one.length);
  return longest ? Buffer.from(longest) : undefined;
}

/** Counts what it has to leave out while it goes. */
function* filesBelow(projectDir: string, dir: string, nameEnd: string, search: ProjectSearch): Generator<string> {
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
    if (entry.isFile()) {
      if (entry.name.endsWith(nameEnd)) yield path;
    } else if (entry.isDirectory() && entry.name !== "node_modules") {
      yield* filesBelow(projectDir, path, nameEnd, search);
    }
  }
}

const HEAD_BYTES = 4096;
/** Holds nearly every chapter, so that a file is read in one go. */
const usualFile = Buffer.allocUnsafeSlow(256 * 1024);

/**
 * Nothing for pictures, books and other files without lines, of which only the beginning is read, and for files that
 * plainly do not hold the phrase: most of the time would go into making texts of them.
 */
function readSearchableText(file: string, phrase: Buffer | undefined): string | undefined {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(file, "r");
    const { size } = fstatSync(descriptor);
    const buffer = size <= usualFile.length ? usualFile : Buffer.allocUnsafe(size);
    const inHead = readSync(descriptor, buffer, 0, Math.min(HEAD_BYTES, size), 0);
    const head = buffer.subarray(0, inHead);
    if (!isText(head)) return undefined;
    const rest = size > inHead ? readSync(descriptor, buffer, inHead, size - inHead, inHead) : 0;
    const bytes = buffer.subarray(0, inHead + rest);
    if (!isUtf8(bytes) || head.includes(0)) return decodeFileToUtf8(bytes);
    return phrase && !bytes.includes(phrase) ? undefined : decodeFileToUtf8(bytes);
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
