import type { Database } from "better-sqlite3";

/** Names the columns in their order, each with its type and constraints as SQL has them. */
export type Columns = Readonly<Record<string, string>>;

/**
 * Creates the table, or gives a table from before some of its columns the missing ones, and answers which those were.
 * A column added later than its table therefore needs a default or has to allow NULL.
 */
export function createTable(db: Database, table: string, columns: Columns, constraint?: string): string[] {
  const declarations = Object.entries(columns).map(([name, declaration]) => `${name} ${declaration}`);
  if (constraint) declarations.push(constraint);
  db.exec(`CREATE TABLE IF NOT EXISTS ${table} (${declarations.join(", ")})`);

  const present = new Set(db.prepare("SELECT name FROM pragma_table_info(?)").pluck().all(table));
  const missing = Object.keys(columns).filter((name) => !present.has(name));
  db.transaction(() => {
    for (const name of missing) db.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${columns[name]}`);
  })();
  return missing;
}

/** The statement that made a table or trigger, as the database keeps it. */
export function storedStatement(db: Database, name: string): string | undefined {
  return db.prepare<[string], string>("SELECT sql FROM sqlite_master WHERE name = ?").pluck().get(name);
}
