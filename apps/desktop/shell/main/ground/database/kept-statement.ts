import type { Database, Statement } from "better-sqlite3";

const statements = new WeakMap<Database, Map<string, Statement>>();

/**
 * Compiled once for each connection. For what is asked by the thousand: new statements take their own time, and thousands of
 * them make the garbage collector hold up the window. `pluck` and `raw` stay as they were set, so each text has one user.
 */
export function keptStatement<Values extends unknown[], Row = unknown>(
  db: Database,
  sql: string,
): Statement<Values, Row> {
  const ofConnection = statements.get(db) ?? new Map<string, Statement>();
  statements.set(db, ofConnection);
  const statement = ofConnection.get(sql) ?? db.prepare(sql);
  ofConnection.set(sql, statement);
  return statement as Statement<Values, Row>;
}
