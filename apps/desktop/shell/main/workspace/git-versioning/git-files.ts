import { constants } from "node:buffer";
import { randomUUID } from "node:crypto";
import * as files from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { inflateSync } from "node:zlib";
import { renameWithRetry } from "@tessary/desktop-agent";
import pako from "pako";

/** The git library asks for all files of a work at once, and the system lets one process hold only so many open. */
const FILES_AT_ONCE = 64;

/** What an object may come to, or this many times its bytes on the disk, whichever is more. */
const MOST_INFLATED_BYTES = 64 * 1024 * 1024;
const MOST_GROWTH = 20;

// The git library reads every object through this function. Its own has no limit, and a few bytes can stand for gigabytes.
pako.inflate = (bytes) => {
  const most = Math.max(MOST_INFLATED_BYTES, MOST_GROWTH * bytes.length);
  return inflateSync(bytes, { maxOutputLength: Math.min(most, constants.MAX_LENGTH) });
};

/**
 * The disk as the git library sees it. Every file is replaced whole or not at all: half an object or half an index, left
 * by a process that died, would keep the author from ever making a version again.
 */
export const gitFiles = {
  promises: {
    ...files,
    // The answers for a long book would otherwise arrive in one piece, and nobody else would get a turn.
    lstat: atMost(FILES_AT_ONCE, files.lstat),
    readFile: atMost(FILES_AT_ONCE, readRegularFile),
    writeFile: atMost(FILES_AT_ONCE, replaceFile),
  },
};

/** Reading a pipe never ends, and few of them would keep the whole process from its files. */
async function readRegularFile(...[path, options]: Parameters<typeof files.readFile>) {
  if (typeof path === "string" && !(await files.stat(path)).isFile()) throw new Error(`Not a regular file: ${path}`);
  return files.readFile(path, options);
}

async function replaceFile(path: string, content: string | Uint8Array, options?: { mode?: number }): Promise<void> {
  // Of a long title only the beginning: with the whole of it the name could be longer than file systems take.
  const temporary = join(temporaryFolder(path), `.${basename(path).slice(0, 50)}.tmp-${randomUUID()}`);
  try {
    const file = await files.open(temporary, "wx", options?.mode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    renameWithRetry(temporary, path);
  } catch (error) {
    await files.rm(temporary, { force: true });
    throw error;
  }
}

/** A forgotten temporary file among the branches or objects of a repository would be taken for one of them. */
function temporaryFolder(path: string): string {
  const inRepository = path.lastIndexOf("/.git/");
  return inRepository === -1 ? dirname(path) : path.slice(0, inRepository + "/.git".length);
}

function atMost<Args extends unknown[], Result>(limit: number, work: (...args: Args) => Promise<Result>) {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async (...args: Args): Promise<Result> => {
    if (running < limit) running++;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await work(...args);
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running--;
    }
  };
}
