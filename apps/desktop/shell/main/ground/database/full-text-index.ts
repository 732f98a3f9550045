import type { Database } from "better-sqlite3";
import { storedStatement } from "./create-table";

/** Substring search over some columns of a table, which works for Chinese without cutting it into words. */
export interface FullTextIndex {
  name: string;
  /** The table searched. The index reads its texts there by row number and keeps no copy. */
  content: string;
  /** Comes with each hit and is not searched. */
  id: string;
  searched: readonly string[];
}

/** Now and then a commit merges a few hundred pages. Half of the usual size halves the time that it takes. */
const PAGE_BYTES = 2000;

/**
 * Creates the index with the triggers that keep it in step with its table. An index that lacks a searched column is
 * replaced and filled again; the answer tells whether that happened.
 */
export function createFullTextIndex(db: Database, index: FullTextIndex): boolean {
  const { name, content, id, searched } = index;
  const stored = storedStatement(db, name);
  const isCurrent = stored !== undefined && searched.every((column) => stored.includes(column));
  db.transaction(() => {
    if (!isCurrent) {
      db.exec(`DROP TABLE IF EXISTS ${name};
        CREATE VIRTUAL TABLE ${name} USING fts5(${id} UNINDEXED, ${searched.join(", ")},
          content='${content}', content_rowid='rowid', tokenize='trigram');
        INSERT INTO ${name}(${name}, rank) VALUES ('pgsz', ${PAGE_BYTES})`);
    }
    for (const [trigger, statement] of Object.entries(triggers(index))) {
      if (storedStatement(db, trigger) !== statement) db.exec(`DROP TRIGGER IF EXISTS ${trigger}; ${statement}`);
    }
    if (!isCurrent) rebuildFullText(db, name);
  })();
  return stored !== undefined && !isCurrent;
}

export function rebuildFullText(db: Database, name: string): void {
  db.exec(`INSERT INTO ${name}(${name}) VALUES ('rebuild')`);
}

function triggers({ name, content, id, searched }: FullTextIndex): Record<string, string> {
  const columns = [id, ...searched];
  const valuesOf = (row: "old" | "new") => ["rowid", ...columns].map((column) => `${row}.${column}`).join(", ");
  const add = `INSERT INTO ${name}(rowid, ${columns.join(", ")}) VALUES (${valuesOf("new")});`;
  // The index finds the terms to remove by the very texts that were added.
  const remove = `INSERT INTO ${name}(${name}, rowid, ${columns.join(", ")}) VALUES ('delete', ${valuesOf("old")});`;
  const trigger = (suffix: string, event: string, work: string) => ({
    [`${content}_${suffix}`]: `CREATE TRIGGER ${content}_${suffix} AFTER ${event} ON ${content} ${work}`,
  });
  return {
    ...trigger("ai", "INSERT", `BEGIN ${add} END`),
    ...trigger("ad", "DELETE", `BEGIN ${remove} END`),
    // Most updates only bring new vectors for the same texts, which need no new index.
    ...trigger(
      "au",
      `UPDATE OF ${columns.join(", ")}`,
      `WHEN (${valuesOf("old")}) IS NOT (${valuesOf("new")}) BEGIN ${remove} ${add} END`,
    ),
  };
}
