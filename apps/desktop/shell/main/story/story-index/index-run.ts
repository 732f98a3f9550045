import { existsSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Logger } from "../../ground/logging/process-logger";

export interface IndexRunResult {
  reindexed: number;
  /** Entries whose subject is gone. */
  orphaned: number;
}

export const NOTHING_INDEXED: IndexRunResult = { reindexed: 0, orphaned: 0 };

export interface IndexRun {
  /** Where the items are read. The run ends when it goes: a project in the trash has not lost what it held. */
  folder?: string;
  /** What the project holds now. */
  items: readonly IndexedItem[];
  /** What the index holds, by the same ids. */
  listIndexed(): readonly string[];
  removeOrphan(id: string): void | Promise<void>;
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
  /** Comes after all items are written, for those that had to be. */
  complete?(): Promise<unknown>;
}

/** Brings one index of a project in line with what the project holds. An item that fails does not stop the others. */
export async function runIndex(run: IndexRun): Promise<IndexRunResult> {
  const { folder, items, warnings, logFields, log } = run;

  /** Answers those that there was something to do for. The author's next click does not wait for the whole project. */
  const forEach = async <Item extends { id: string }>(
    all: readonly Item[],
    warning: string,
    work: (item: Item) => unknown,
  ): Promise<Item[]> => {
    const done: Item[] = [];
    for (const item of all) {
      await nextTurn();
      if (folder !== undefined && !existsSync(folder)) break;
      try {
        if ((await work(item)) !== false) done.push(item);
      } catch (err) {
        log.warn({ ...logFields(item.id), err }, warning);
      }
    }
    return done;
  };

  const present = new Set(items.map(({ id }) => id));
  const orphans = indexedIds(run).flatMap((id) => (present.has(id) ? [] : [{ id }]));
  const removed = await forEach(orphans, warnings.orphanStays, ({ id }) => run.removeOrphan(id));
  await run.prepare?.();
  const written = await forEach(items, warnings.itemFailed, (item) => item.write());
  await forEach(written, warnings.itemFailed, (item) => item.complete?.());
  return { reindexed: written.length, orphaned: removed.length };
}

function indexedIds({ listIndexed, warnings, logFields, log }: IndexRun): readonly string[] {
  try {
    return listIndexed();
  } catch (err) {
    log.warn({ ...logFields(), err }, warnings.unlisted);
    return [];
  }
}
