import {
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { extname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { setImmediate } from "node:timers/promises";
import { atomicWriteFileSync, decodeFileToUtf8, makeHiddenFolder } from "@tessary/desktop-agent";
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
  keepVersion(projectRoot, fullPath, writeVersion(former), { maxBytes: Number.POSITIVE_INFINITY, mayBeGone: true });
}

/** The same with a copy that lies elsewhere, and goes once there is a version of it. */
export function moveIntoHistory(projectRoot: string, fullPath: string, kept: string): void {
  const move = eitherWay(
    (_file, version) => renameSync(kept, version),
    (_file, version) => {
      copy(kept, version);
      rmSync(kept);
    },
  );
  keepVersion(projectRoot, fullPath, move, { maxBytes: Number.POSITIVE_INFINITY, mayBeGone: true });
}

/**
 * The same for a text that the author saw there. It may be what was saved last, which is kept anyway, or come from the
 * other program too: its frequent saves share one copy like those of this one.
 */
export function keepSeenText(projectRoot: string, fullPath: string, text: string): void {
  const former = Buffer.from(text);
  keepVersion(
    projectRoot,
    fullPath,
    writeVersion(() => former),
    { seen: former, mayBeGone: true },
  );
}

/**
 * To be called after a text was written over: lays a copy beside its versions, in place of the one before. Whatever other
 * programs do to the file, the next save finds it there and makes it a version. The copy need not outlast the system: the
 * file itself is flushed. Never throws.
 */
export function keepSavedText(fullPath: string): void {
  const file = resolve(fullPath);
  const versions = overwritten.get(file);
  if (versions === undefined) return;
  overwritten.delete(file);
  try {
    // Whoever empties a chapter may want it back.
    if (statSync(file).size === 0) return;
    const copy = lastSavedIn(versions, file);
    mkdirSync(versions, { recursive: true });
    rmSync(copy, { force: true });
    copyFileSync(file, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  } catch {
    // The history is a second net.
  }
}

/** Undefined when it was never saved here under this name. */
export function lastSavedText(projectRoot: string, fullPath: string): Buffer | undefined {
  const file = resolve(fullPath);
  const versions = versionsFolder(projectRoot, file);
  return versions === undefined ? undefined : readSaved(versions, file);
}

/** Whether the author finds a text in its file or in the file's history. */
export function holdsText(projectRoot: string, fullPath: string, text: Buffer): boolean {
  const file = resolve(fullPath);
  const versions = versionsFolder(projectRoot, file);
  const kept = versions !== undefined && existsSync(versions) ? readdirSync(versions) : [];
  const isText = (path: string) =>
    statSync(path, { throwIfNoEntry: false })?.size === text.length && readFileSync(path).equals(text);
  return isText(file) || kept.some((name) => isText(join(versions ?? "", name)));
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

const writeVersion =
  (text: () => Uint8Array): Keep =>
  (_file, version) =>
    atomicWriteFileSync(version, text());

/** Texts that may be written next, with the folders of their versions. */
const overwritten = new Map<string, string>();

interface Occasion {
  nextContent?: string;
  /** What the author saw in the file, when another program has changed it since. */
  seen?: Buffer;
  maxBytes?: number;
  ofAnyKind?: boolean;
  mayBeGone?: boolean;
}

function keepVersion(
  projectRoot: string,
  fullPath: string,
  keep: Keep,
  { nextContent, seen, maxBytes = MAX_SNAPSHOT_BYTES, ofAnyKind = false, mayBeGone = false }: Occasion = {},
): void {
  try {
    const file = resolve(fullPath);
    if (!(ofAnyKind || TEXT_EXT_RE.test(file))) return;
    const stats = statSync(file, { throwIfNoEntry: false });
    if (stats && (!stats.isFile() || stats.size > maxBytes)) return;
    const versions = versionsFolder(projectRoot, file);
    if (versions === undefined) return;
    overwritten.set(file, versions);

    const isKept = seen
      ? isSeenKept(versions, file, seen, stats?.size ?? 0)
      : isTextKept(versions, file, stats !== undefined, nextContent);
    if (!isKept && (stats || mayBeGone)) addVersion(versions, file, (version) => keep(file, version));
  } catch {
    // The history is a second net. The write or removal that it was to cover goes on.
  }
}

/** Whether the text that the author saw can be had back without another copy. `size` is that of the file by now. */
function isSeenKept(versions: string, file: string, seen: Buffer, size: number): boolean {
  const saved = readSaved(versions, file);
  if (saved && decodeFileToUtf8(saved) === seen.toString()) return true;
  return isNewestRecent(versions) && !isShortened(seen.length, size);
}

/** The same for the text in the file. A text that was saved last and no longer stands there becomes a version too. */
function isTextKept(versions: string, file: string, exists: boolean, nextContent: string | undefined): boolean {
  const saved = readSaved(versions, file);
  const current = exists && (saved || nextContent !== undefined) ? readFileSync(file) : undefined;
  const isAsSaved = saved !== undefined && current?.equals(saved) === true;
  // The next save would replace the only copy.
  if (saved && !isAsSaved) addVersion(versions, file, (version) => renameSync(lastSavedIn(versions, file), version));
  return current !== undefined && nextContent !== undefined && isCovered(versions, current, nextContent, isAsSaved);
}

/** Undefined for what is outside the project or the system's own. */
function versionsFolder(projectRoot: string, file: string): string | undefined {
  const path = relative(resolve(projectRoot), file);
  if (!isPartOfWork(path)) return undefined;
  const history = ensureHistoryBase(projectRoot);
  const versions = join(history, path);
  // In a received project it could be a link to any folder of the author's, whose oldest files would go.
  return isSafePath(history, versions) ? versions : undefined;
}

function addVersion(versions: string, file: string, make: (version: string) => void): void {
  mkdirSync(versions, { recursive: true });
  make(unusedStampedPath((stamp) => join(versions, stamp + extname(file))));
  for (const old of versionNames(versions).slice(0, -KEEP_PER_FILE)) rmSync(join(versions, old), { force: true });
}

/** The project's history folder, which git never records. */
export function ensureHistoryBase(projectRoot: string): string {
  return makeHiddenFolder(projectRoot, HISTORY_DIR);
}

/** Whether a path relative to the project names something inside it that is not the system's own. */
function isPartOfWork(path: string): boolean {
  return path !== "" && !path.startsWith("..") && !isAbsolute(path) && path.split(sep)[0] !== BRIMEL_DIR;
}

const LAST_SAVED = "last-saved";
const lastSavedIn = (versions: string, file: string): string => join(versions, LAST_SAVED + extname(file));

function readSaved(versions: string, file: string): Buffer | undefined {
  try {
    return readFileSync(lastSavedIn(versions, file));
  } catch {
    return undefined;
  }
}

/** Whether the newest version is enough of a copy for the text that a save is about to replace. */
function isCovered(versions: string, current: Buffer, nextContent: string, isAsSaved: boolean): boolean {
  if (!isNewestRecent(versions) || isShortened(current.length, Buffer.byteLength(nextContent))) return false;
  return isAsSaved || current.equals(readFileSync(join(versions, versionNames(versions).at(-1) ?? "")));
}

function isNewestRecent(versions: string): boolean {
  const name = versionNames(versions).at(-1);
  return name !== undefined && Math.abs(Date.now() - statSync(join(versions, name)).mtimeMs) < MIN_INTERVAL_MS;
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
  const names = readdirSync(versions)
    .filter((name) => !name.startsWith(LAST_SAVED))
    .sort();
  // Copies of one millisecond are named a little ahead.
  const soon = stampOf(Date.now() + 60_000);
  return [...names.filter((name) => name > soon), ...names.filter((name) => name <= soon)];
}
