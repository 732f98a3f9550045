import { randomUUID } from "node:crypto";
import {
  accessSync,
  chmodSync,
  closeSync,
  constants,
  existsSync,
  fsyncSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeSync,
} from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/** Refusals that pass by themselves: a virus scanner or a sync tool holds the target for a moment. */
export const RENAME_TRANSIENT_CODES: ReadonlySet<string> = new Set(["EPERM", "EBUSY"]);
export const RENAME_RETRY_DELAYS_MS = [50, 150, 300, 500] as const;

/** A long text need not be joined before it is written. */
export type FileContent = string | Uint8Array | readonly Uint8Array[];

/**
 * Replaces a file whole or not at all: whoever reads the target finds its former content or the new one. `beforeReplacing`
 * gets the file that is about to take the target's place, and keeps the former content by throwing.
 */
export function atomicWriteFileSync(
  filePath: string,
  data: FileContent,
  encoding: BufferEncoding = "utf8",
  beforeReplacing?: (written: string) => void,
): void {
  const temporary = temporaryNameFor(filePath);
  try {
    const content = typeof data === "string" ? Buffer.from(data, encoding) : data;
    writeAndFlush(temporary, content instanceof Uint8Array ? [content] : content);
    takeOverRights(filePath, temporary);
    beforeReplacing?.(temporary);
    renameWithRetry(temporary, filePath);
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // Why the file could not be written matters more than what stays beside it.
    }
    throw error;
  }
}

/** The same for a text that is too long to be made and written at once: other work goes on after each of its parts. */
export async function atomicWriteParts(filePath: string, parts: Iterable<string | Uint8Array>): Promise<void> {
  const temporary = temporaryNameFor(filePath);
  try {
    await writeFile(temporary, parts, { flush: true });
    takeOverRights(filePath, temporary);
    renameWithRetry(temporary, filePath);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Who else may read the author's file, and who may write it, is not for a save to change. */
function takeOverRights(from: string, to: string): void {
  try {
    const former = statSync(from, { throwIfNoEntry: false });
    if (former) chmodSync(to, former.mode & 0o777);
  } catch {
    // Not every disk knows rights.
  }
}

function temporaryNameFor(filePath: string): string {
  // Of a long title only the beginning: with the whole of it the name could be longer than file systems take.
  const title = basename(filePath).slice(0, 50);
  return join(dirname(filePath), `.${title}.tmp-${process.pid}-${randomUUID()}`);
}

const followers = new Set<(path: string) => void>();

/** `follower` hears of each file that this program has put into its place. It must not fail. */
export function followWrittenFiles(follower: (path: string) => void): void {
  followers.add(follower);
}

/** Renames a file and waits, up to one second in all, while another program holds the target. */
export function renameWithRetry(from: string, to: string): void {
  for (const delay of [...RENAME_RETRY_DELAYS_MS, undefined]) {
    try {
      renameSync(from, to);
      for (const follower of followers) follower(to);
      return;
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code ?? "";
      if (delay === undefined || !RENAME_TRANSIENT_CODES.has(code) || isLocked(to)) throw error;
      sleepSync(delay);
    }
  }
}

/** By the author, and not by a program that will let go of it. */
function isLocked(file: string): boolean {
  try {
    accessSync(file, constants.W_OK);
    return false;
  } catch {
    return existsSync(file);
  }
}

function writeAndFlush(file: string, parts: readonly Uint8Array[]): void {
  const descriptor = openSync(file, "w");
  try {
    for (const part of parts) {
      let written = 0;
      while (written < part.length) written += writeSync(descriptor, part, written);
    }
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

function sleepSync(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
