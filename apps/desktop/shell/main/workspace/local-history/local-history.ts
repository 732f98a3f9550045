import { existsSync, linkSync, mkdirSync, readdirSync, readFileSync, rmSync, type Stats, statSync } from "node:fs";
import { extname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { setImmediate } from "node:timers/promises";
import { atomicWriteFileSync } from "@tessary/desktop-agent";
import { listableEntries } from "../../ground/path-safety/folder-listing";
import { unusedStampedPath } from "../../ground/path-safety/free-name";

/** The project's hidden folder. */
export const BRIMEL_DIR = ".brimel";
const HISTORY_DIR = "history";
const KEEP_PER_FILE = 20;
const TEXT_EXT_RE = /\.(md|txt|text|ya?ml)$/i;
const MAX_SNAPSHOT_BYTES = 5 * 1024 * 1024;
const MIN_INTERVAL_MS = 10 * 60 * 1000;
/** A save that takes away more than this many bytes, and more than this share, may be a mishap. */
const SHRINK_FORCE_MIN_CHARS = 2000;
const SHRINK_FORCE_RATIO = 0.2;

/**
 * Copies a text file as it stands into the project's history, from where the author can fetch it back. To be called
 * before a file is overwritten or deleted. `nextContent` is the text about to be written: with it, frequent saves share
 * one copy every ten minutes, unless the save would shrink the file sharply. Never throws: a file that cannot be
 * copied must not keep the author from saving.
 */
export function snapshotToLocalHistory(projectRoot: string, fullPath: string, nextContent?: string): void {
  keepVersion(projectRoot, fullPath, copyVersion, nextContent);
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

function keepVersion(projectRoot: string, fullPath: string, keep: Keep, nextContent?: string): void {
  try {
    const file = resolve(fullPath);
    const path = relative(resolve(projectRoot), file);
    if (!TEXT_EXT_RE.test(file) || !existsSync(file) || !isPartOfWork(path)) return;
    const stats = statSync(file);
    if (!stats.isFile() || stats.size > MAX_SNAPSHOT_BYTES) return;

    const versions = join(ensureHistoryBase(projectRoot), path);
    if (nextContent !== undefined && isCoveredByNewest(versions, stats, nextContent)) return;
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
  const hidden = join(projectRoot, BRIMEL_DIR);
  const history = join(hidden, HISTORY_DIR);
  mkdirSync(history, { recursive: true });
  const ignoreFile = join(hidden, ".gitignore");
  try {
    if (!existsSync(ignoreFile)) atomicWriteFileSync(ignoreFile, "*\n");
  } catch {
    // On a full disk there may still be room for the name of a file that is kept. The next call tries again.
  }
  return history;
}

/** Whether a path relative to the project names something inside it that is not the system's own. */
function isPartOfWork(path: string): boolean {
  return path !== "" && !path.startsWith("..") && !isAbsolute(path) && path.split(sep)[0] !== BRIMEL_DIR;
}

function isCoveredByNewest(versions: string, { size }: Stats, nextContent: string): boolean {
  const newest = versionNames(versions).at(-1);
  if (newest === undefined) return false;
  const shrink = size - Buffer.byteLength(nextContent);
  if (shrink > Math.max(SHRINK_FORCE_MIN_CHARS, SHRINK_FORCE_RATIO * size)) return false;
  return Date.now() - statSync(join(versions, newest)).mtimeMs < MIN_INTERVAL_MS;
}

/** Their order is that of time. */
function versionNames(versions: string): string[] {
  return existsSync(versions) ? readdirSync(versions).sort() : [];
}
