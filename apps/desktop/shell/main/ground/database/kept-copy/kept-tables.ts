import type { Database } from "better-sqlite3";

export interface KeptTable {
  name: string;
  /** Which of its rows, as an SQL condition. */
  condition: string;
}

/** The other entries are made anew from materials and craft documents, like those of the story search. */
const CARD_ENTRIES = "source_kind = 'craft_card'";

/** The tables whose rows exist nowhere else. Those behind a search index begin with its name. */
export function keptTables(db: Database): KeptTable[] {
  const names = db.prepare<[], string>(`
    SELECT name FROM sqlite_master AS kept
    WHERE type = 'table' AND name <> 'tessary_entry' AND name NOT GLOB 'sqlite_*' AND NOT EXISTS (
      SELECT 1 FROM sqlite_master AS virtual
      WHERE virtual.sql LIKE 'CREATE VIRTUAL TABLE%' AND kept.name || '_' GLOB virtual.name || '_*')`);
  return names
    .pluck()
    .all()
    .map((name) => ({ name, condition: name === "tessary_craft_entry" ? CARD_ENTRIES : "true" }));
}

export const columnsOf = (db: Database, table: string): string[] =>
  db.prepare<[string], string>("SELECT name FROM pragma_table_info(?)").pluck().all(table);
