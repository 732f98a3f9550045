import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  type BatchRunState,
  batchRunStateSchema,
  errorMessage,
  putByKey,
  validItems,
  withoutByteOrderMark,
} from "@tessary/shared-contracts";
import { atomicWriteFileSync } from "../files/atomic-write";
import { makeHiddenFolder } from "../files/hidden-folder";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";
import { sessionExistsOnDisk } from "../sessions/session-store";

// Everything here is synchronous: between reading and writing the file nobody else of this process gets in.

/** The oldest go first, whether they have ended or not. */
export const BATCH_RECORD_CAP = 10;

export function batchesFilePath(projectPath: string): string {
  return join(projectPath, ".brimel", "batches.json");
}

/** Undefined when there is a file that cannot be used: its batches are unknown, and nothing may be written over them. */
export function loadBatchRuns(projectPath: string): BatchRunState[] | undefined {
  const file = batchesFilePath(projectPath);
  if (!existsSync(file)) return [];

  const unusable = (warning: string, error?: unknown) => {
    logger.warn({ projectPath, ...(error !== undefined && { err: errorMessage(error) }) }, warning);
    return undefined;
  };

  let text: string;
  try {
    text = withoutByteOrderMark(readRegularFileSync(file).toString("utf8"));
  } catch (error) {
    return unusable(
      "batch-state: batches.json unreadable (transient IO error or missing read perms) → null; caller should refuse overwrite",
      error,
    );
  }
  let stored: unknown;
  try {
    stored = JSON.parse(text);
  } catch (error) {
    return unusable("batch-state: batches.json malformed JSON → null + warn (delete file to reset)", error);
  }
  if (!Array.isArray(stored)) return unusable("batch-state: batches.json not an array → null (delete file to reset)");

  const runs = validItems(batchRunStateSchema, stored);
  const dropped = stored.length - runs.length;
  if (dropped > 0) {
    const total = stored.length;
    logger.warn({ projectPath, dropped, total }, "batch-state: dropped malformed batch records (per-element parse)");
  }
  return runs;
}

export function saveBatchRuns(projectPath: string, runs: readonly BatchRunState[]): void {
  makeHiddenFolder(projectPath);
  const kept = newestFirst(runs).slice(0, BATCH_RECORD_CAP);
  atomicWriteFileSync(batchesFilePath(projectPath), JSON.stringify(kept, null, 2));
}

export function newestFirst(runs: readonly BatchRunState[]): BatchRunState[] {
  return runs.toSorted((one, other) => other.createdAt - one.createdAt);
}

/** Replaces the record of the same batch, or adds it. */
export function upsertBatchRun(projectPath: string, batch: BatchRunState): void {
  const runs = loadBatchRuns(projectPath);
  if (!runs) {
    throw new Error(
      "batch-state: batches.json unreadable (transient IO error or corrupted) → refusing upsert to avoid data loss (delete file to reset or retry)",
    );
  }
  saveBatchRuns(
    projectPath,
    putByKey(runs, batch, ({ batchId }) => batchId),
  );
}

/** The author has decided on these chapters. What they did not accept, a later batch takes up again. */
export function clearWaitingScenes(projectPath: string, chapterIds: readonly string[]): void {
  const runs = loadBatchRuns(projectPath) ?? [];
  const isWaiting = ({ chapterMap }: BatchRunState, sceneId: string) => !chapterIds.includes(chapterMap[sceneId] ?? "");
  const decided = runs.map((run) => {
    const { waitingSceneIds = [] } = run;
    const left = waitingSceneIds.filter((sceneId) => isWaiting(run, sceneId));
    return left.length < waitingSceneIds.length ? { ...run, waitingSceneIds: left } : run;
  });
  if (decided.some((run, at) => run !== runs[at])) saveBatchRuns(projectPath, decided);
}

/** The batch at work that the session may see. Without a session, that of any. */
export function findActiveBatchRun(projectPath: string, sessionId?: string): BatchRunState | undefined {
  const running = loadBatchRuns(projectPath)?.filter(
    (batch) => batch.status === "running" && (!sessionId || isOwnedOrOrphan(batch, { projectPath, sessionId })),
  );
  if (!running) return undefined;
  if (running.length > 1) {
    const batchIds = running.map(({ batchId }) => batchId);
    const warning = "batch-state: multiple running batches on disk (protocol expects one) → newest wins";
    logger.warn({ projectPath, count: running.length, batchIds }, warning);
  }
  return newestFirst(running)[0];
}

/** Nobody else's, as long as that one still exists. */
export function isOwnedOrOrphan(
  { sessionId: owner }: BatchRunState,
  { projectPath, sessionId }: { projectPath: string; sessionId: string },
): boolean {
  return !owner || owner === sessionId || !sessionExists(projectPath, owner);
}

/** A session whose files cannot be read at the moment is not gone. */
function sessionExists(projectPath: string, sessionId: string): boolean {
  try {
    return sessionExistsOnDisk(projectPath, sessionId);
  } catch (error) {
    logger.warn({ projectPath, sessionId, err: errorMessage(error) }, "batch-state: owner of a batch is unreadable");
    return true;
  }
}
