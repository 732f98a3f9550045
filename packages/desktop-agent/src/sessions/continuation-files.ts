/*
 * Stores a session's continuation records as one JSON array beside its messages, newest first.
 * Saving reads the whole list, puts the new record in front and writes the file again. A lookup by
 * id searches the same list, so both depend on what loading accepts.
 */
import { existsSync } from "node:fs";
import type { ContinuationRecord } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { readRegularFileSync } from "../files/read-regular-file";
import { logger } from "../runs/logger";
import { isPlainFileName, sessionFiles, writeSessionFile } from "./session-files";

const KEPT_CONTINUATIONS = 20;

/** Puts the record first among those of its session; the oldest beyond twenty go. */
export function persistContinuation(projectPath: string, record: ContinuationRecord): void {
  const others = loadContinuations(projectPath, record.sessionId).filter(
    ({ continuationId }) => continuationId !== record.continuationId,
  );
  // With twenty others and a new id there are 21 records and the last one drops out. A record
  // saved again under its id replaces its earlier copy and moves to the front.
  const kept = [record, ...others].slice(0, KEPT_CONTINUATIONS);
  writeSessionFile({ projectPath, id: record.sessionId }, "continuations", JSON.stringify(kept, null, 2));
}

/** The newest first. A file that cannot be read counts as none. */
export function loadContinuations(projectPath: string, sessionId: string): ContinuationRecord[] {
  // Checked first because sessionFiles throws for such an id, while a load is to yield an empty
  // list.
  if (!isPlainFileName(sessionId)) return [];
  const { continuations } = sessionFiles(projectPath, sessionId);
  if (!existsSync(continuations)) return [];
  try {
    const records: unknown = JSON.parse(readRegularFileSync(continuations).toString());
    return Array.isArray(records) ? records : [];
  } catch (error) {
    logger.warn({ sessionId, err: errorMessage(error) }, "continuations file unreadable");
    return [];
  }
}

export function loadContinuationById(
  projectPath: string,
  sessionId: string,
  continuationId: string,
): ContinuationRecord | undefined {
  return loadContinuations(projectPath, sessionId).find((record) => record.continuationId === continuationId);
}
