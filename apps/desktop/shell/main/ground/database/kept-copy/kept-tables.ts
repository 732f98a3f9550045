import type { Database } from "better-sqlite3";

export interface KeptTable {
  name: string;
  /** Which of its rows, as an SQL condition. */
  condition: string;
}

/** What the search finds is made anew from projects, materials and craft documents. Cards exist nowhere else. */
const SEARCHED: Readonly<Record<string, string>> = {
  tessary_entry: "false",
  tessary_craft_entry: "source_kind = 'craft_card'",
};

/** The tables that hold rows of their own. Those behind a search index begin with its name. */
export function keptTables(db: Database): KeptTable[] {
  const names = db.prepare<[], string>(`
    SELECT name FROM sqlite_master AS kept
    WHERE type = 'table' AND name NOT GLOB 'sqlite_*' AND NOT EXISTS (
      SELECT 1 FROM sqlite_master AS virtual
      WHERE virtual.sql LIKE 'CREATE VIRTUAL TABLE%' AND kept.name || '_' GLOB virtual.name || '_*')`);
  return names
    .pluck()
    .all()
    .map((name) => ({ name, condition: SEARCHED[name] ?? "true" }));
}

export const columnsOf = (db: Database, table: string): string[] =>
  db.prepare<[string], string>("SELECT name FROM pragma_table_info(?)").pluck().all(table);
