import { setImmediate as nextTurn } from "node:timers/promises";
import type { Logger } from "../logging/process-logger";

export interface IndexRunResult {
  reindexed: number;
  /** Entries whose subject is gone. */
  orphaned: number;
}

export const NOTHING_INDEXED: IndexRunResult = { reindexed: 0, orphaned: 0 };

export interface IndexRun {
  /** What the project holds now. */
  items: readonly IndexedItem[];
  /** What the index holds, by the same ids. */
  listIndexed(): readonly string[];
  removeOrphan(id: string): void;
  /** Comes before the first item is written. */
  prepare?(): Promise<void>;
  warnings: { unlisted: string; orphanStays: string; itemFailed: string };
  /** Names the project, and one of its items, in the log. */
  logFields: (id?: string) => Record<string, unknown>;
  log: Logger;
}

export interface IndexedItem {
  id: string;
  /** Answers whether anything had to be written. */
  write(): Promise<boolean>;
}

/** Brings one index of a project in line with what the project holds. An item that fails does not stop the others. */
export async function runIndex(run: IndexRun): Promise<IndexRunResult> {
  const { items, warnings, logFields, log } = run;
  const present = new Set(items.map(({ id }) => id));
  let orphaned = 0;
  for (const id of indexedIds(run)) {
    if (present.has(id)) continue;
    await nextTurn();
    try {
      run.removeOrphan(id);
      orphaned++;
    } catch (err) {
      log.warn({ ...logFields(id), err }, warnings.orphanStays);
    }
  }

  await run.prepare?.();
  let reindexed = 0;
  for (const item of items) {
    // The author's next click does not wait for the whole project.
    await nextTurn();
    try {
      if (await item.write()) reindexed++;
    } catch (err) {
      log.warn({ ...logFields(item.id), err }, warnings.itemFailed);
    }
  }
  return { reindexed, orphaned };
}

function indexedIds({ listIndexed, warnings, logFields, log }: IndexRun): readonly string[] {
  try {
    return listIndexed();
  } catch (err) {
    log.warn({ ...logFields(), err }, warnings.unlisted);
    return [];
  }
}
