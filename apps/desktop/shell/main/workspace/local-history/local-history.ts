import { createHash } from "node:crypto";
import { existsSync, linkSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { extname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { setImmediate } from "node:timers/promises";
import { atomicWriteFileSync, makeHiddenFolder } from "@tessary/desktop-agent";
import { isSafePath } from "../../ground/path-safety/containment";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import { stampOf, unusedStampedPath } from "../../ground/path-safety/free-name";

/** The project's hidden folder. */
export const BRIMEL_DIR = ".brimel";
const HISTORY_DIR = "history";
const KEEP_PER_FILE = 20;
const TEXT_EXT_RE = /\.(md|txt|text|ya?ml)$/i;
const MAX_SNAPSHOT_BYTES = 5 * 1024 * 1024;
const MAX_FILE_BYTES = 50 * 1024 * 1024;
const MIN_INTERVAL_MS = 10 * 60 * 1000;
/** A save that takes away more than this many bytes, and more than this share, may be a mishap. */
const SHRINK_FORCE_MIN_CHARS = 2000;
const SHRINK_FORCE_RATIO = 0.2;

/**
 * Copies a text file as it stands into the project's history, from where the author can fetch it back. To be called
 * before a file is overwritten or deleted. `nextContent` is the text about to be written: with it, frequent saves share
 * one copy every ten minutes, unless the save would shrink the file sharply or another program has changed it. Never
 * throws: a file that cannot be copied must not keep the author from saving.
 */
export function snapshotToLocalHistory(projectRoot: string, fullPath: string, nextContent?: string): void {
  keepVersion(projectRoot, fullPath, copyVersion, { nextContent });
}

/** The same for a file of any size that holds something for the last time, and that the next write replaces. */
export function keepBeforeLoss(projectRoot: string, fullPath: string): void {
  keepVersion(projectRoot, fullPath, linkVersion, { maxBytes: Number.POSITIVE_INFINITY });
}

/** For a file that another program has written over or taken away: keeps the text that it held before. */
export function keepFormerText(projectRoot: string, fullPath: string, former: () => Uint8Array): void {
  const keepFormer: Keep = (_file, version) => atomicWriteFileSync(version, former());
  keepVersion(projectRoot, fullPath, keepFormer, { maxBytes: Number.POSITIVE_INFINITY, mayBeGone: true });
  lastWritten.set(resolve(fullPath), BY_OTHERS);
}

/** The same for a file of any kind that is about to be deleted, such as a book that the author has imported. */
export function keepFileBeforeLoss(projectRoot: string, fullPath: string): void {
  keepVersion(projectRoot, fullPath, linkVersion, { ofAnyKind: true, maxBytes: MAX_FILE_BYTES });
}

/** The same for every text of a folder that is about to be deleted. Other work goes on meanwhile. */
export async function snapshotTreeToLocalHistory(projectRoot: string, dirPath: string): Promise<void> {
  for (const entry of listableEntries(dirPath)) {
    const path = join(dirPath, entry.name);
    if (entry.isDirectory()) await snapshotTreeToLocalHistory(projectRoot, path);
    else if (TEXT_EXT_RE.test(entry.name)) {
      keepVersion(projectRoot, path, linkVersion);
      await setImmediate();
    }
  }
}

type Keep = (file: string, version: string) => void;

const copy: Keep = (file, version) => atomicWriteFileSync(version, readFileSync(file));

/** A copy, or a second name for the file where there is no room for one. Whatever replaces the file leaves that alone. */
const copyVersion = eitherWay(copy, linkSync);

/** For a file that is about to lose its name: thousands of chapters are kept in a moment. Some disks know no second names. */
const linkVersion = eitherWay(linkSync, copy);

function eitherWay(first: Keep, second: Keep): Keep {
  return (file, version) => {
    try {
      first(file, version);
    } catch {
      second(file, version);
    }
  };
}

interface Occasion {
  nextContent?: string;
  maxBytes?: number;
  ofAnyKind?: boolean;
  mayBeGone?: boolean;
}

function keepVersion(
  projectRoot: string,
  fullPath: string,
  keep: Keep,
  { nextContent, maxBytes = MAX_SNAPSHOT_BYTES, ofAnyKind = false, mayBeGone = false }: Occasion = {},
): void {
  try {
    const file = resolve(fullPath);
    const path = relative(resolve(projectRoot), file);
    if (!(ofAnyKind || TEXT_EXT_RE.test(file)) || !isPartOfWork(path)) return;
    const stats = statSync(file, { throwIfNoEntry: false });
    if (stats ? !stats.isFile() || stats.size > maxBytes : !mayBeGone) return;

    const history = ensureHistoryBase(projectRoot);
    const versions = join(history, path);
    // In a received project it could be a link to any folder of the author's, whose oldest files would go.
    if (!isSafePath(history, versions)) return;
    if (nextContent !== undefined) {
      const isCovered = isCoveredByNewest(versions, file, nextContent);
      lastWritten.set(file, fingerprint(nextContent));
      if (isCovered) return;
    } else lastWritten.delete(file);
    mkdirSync(versions, { recursive: true });
    const version = unusedStampedPath((stamp) => join(versions, stamp + extname(file)));
    keep(file, version);
    for (const old of versionNames(versions).slice(0, -KEEP_PER_FILE)) rmSync(join(versions, old), { force: true });
  } catch {
    // The history is a second net. The write or removal that it was to cover goes on.
  }
}

/** The project's history folder, which git never records. */
export function ensureHistoryBase(projectRoot: string): string {
  return makeHiddenFolder(projectRoot, HISTORY_DIR);
}

/** Whether a path relative to the project names something inside it that is not the system's own. */
function isPartOfWork(path: string): boolean {
  return path !== "" && !path.startsWith("..") && !isAbsolute(path) && path.split(sep)[0] !== BRIMEL_DIR;
}

/** Fingerprints of the texts that frequent saves put into their files last. Whatever else a file holds is not ours. */
const lastWritten = new Map<string, string>();
/** No text has this fingerprint. */
const BY_OTHERS = "";

/** Pages know a text without its byte-order mark, and no line end but the line feed. */
const fingerprint = (text: string | Buffer): string => {
  const known = text
    .toString()
    .replace(/^\uFEFF/, "")
    .replace(/\r\n?/g, "\n");
  return createHash("sha256").update(known).digest("hex");
};

/**
 * Whether nobody else need have another copy of this text: the author saved it in the file last, or nothing is known of the
 * file since the start, or since it got its name.
 */
export function mayBeOnlyCopy(file: string, text: string): boolean {
  const last = lastWritten.get(resolve(file));
  return last === undefined || last === fingerprint(text);
}

function isCoveredByNewest(versions: string, file: string, nextContent: string): boolean {
  const name = versionNames(versions).at(-1);
  if (name === undefined) return false;
  const newest = join(versions, name);
  if (Math.abs(Date.now() - statSync(newest).mtimeMs) >= MIN_INTERVAL_MS) return false;
  const current = readFileSync(file);
  if (isShortened(current.length, Buffer.byteLength(nextContent))) return false;
  return fingerprint(current) === lastWritten.get(file) || current.equals(readFileSync(newest));
}

/** In bytes. */
export const isShortened = (before: number, after: number): boolean =>
  before - after > Math.max(SHRINK_FORCE_MIN_CHARS, SHRINK_FORCE_RATIO * before);

/**
 * Their order is that of time. What bears a later one than now is from before the clock was set back: as the newest, it
 * would have all that is kept from now on removed at once.
 */
function versionNames(versions: string): string[] {
  if (!existsSync(versions)) return [];
  const names = readdirSync(versions).sort();
  // Copies of one millisecond are named a little ahead.
  const soon = stampOf(Date.now() + 60_000);
  return [...names.filter((name) => name > soon), ...names.filter((name) => name <= soon)];
}
