/*
 * Keeps a project's background tasks in one JSON file. Loading tells three cases apart: no file
 * gives an empty list, a usable one its valid records, and an unusable one null. On null the
 * caller must call `setAsideBgTasksFile` before it saves, since saving replaces the file without
 * looking at it.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type BgTaskRecord, bgTaskRecordSchema, errorMessage } from "@tessary/shared-contracts";
import { atomicWriteFileSync, renameWithRetry } from "../files/atomic-write";
import { decodeFileToUtf8 } from "../files/decode-text";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";

export function bgTasksFilePath(projectPath: string): string {
  return join(projectPath, ".brimel", "bg-tasks.json");
}

/** Null when there is a file that cannot be used: its tasks are unknown, and nothing may be written over them. */
export function loadBgTaskRecords(projectPath: string): BgTaskRecord[] | null {
  const file = bgTasksFilePath(projectPath);
  if (!existsSync(file)) return [];

  // Returns null so that each failing step can log and leave in one statement.
  const unusable = (warning: string, error?: unknown) => {
    logger.warn({ file, ...(error !== undefined && { err: errorMessage(error) }) }, warning);
    return null;
  };

  let text: string;
  try {
    // Decoded before parsing, because JSON.parse refuses a leading byte order mark.
    text = decodeFileToUtf8(readRegularFileSync(file));
  } catch (error) {
    return unusable(
      "bg-tasks: bg-tasks.json unreadable (transient IO error) → null; caller must refuse overwrite",
      error,
    );
  }
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch (error) {
    return unusable("bg-tasks: bg-tasks.json malformed JSON → null (delete file to reset)", error);
  }
  if (!Array.isArray(stored)) {
    return unusable("bg-tasks: bg-tasks.json not an array → null (delete file to reset)");
  }

  // Each element is checked alone, so a bad one costs only itself: of four elements with one
  // malformed, three are returned and `dropped` is 1. The next save then writes without it.
  const records = stored.flatMap((element) => bgTaskRecordSchema.safeParse(element).data ?? []);
  const dropped = stored.length - records.length;
  if (dropped > 0) {
    const total = stored.length;
    logger.warn({ file, dropped, total }, "bg-tasks: dropped malformed bg task records (per-element parse)");
  }
  return records;
}

export function saveBgTaskRecords(projectPath: string, records: readonly BgTaskRecord[]): void {
  // The folder must be there before the file can be written into it.
  makeHiddenFolder(projectPath);
  atomicWriteFileSync(bgTasksFilePath(projectPath), JSON.stringify(records, null, 2));
}

/** Keeps a file that cannot be used beside the new one. */
export function setAsideBgTasksFile(projectPath: string): void {
  const file = bgTasksFilePath(projectPath);
  // The time in the name keeps files set aside at different moments apart.
  if (existsSync(file)) renameWithRetry(file, `${file}.unusable-${Date.now()}`);
}
