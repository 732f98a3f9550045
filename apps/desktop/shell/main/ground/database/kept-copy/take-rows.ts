import type { Database } from "better-sqlite3";
import { columnsOf, type KeptTable } from "./kept-tables";

/** Of row ids, both ends included. */
export type RowRange = readonly [first: number, last: number];

export const ALL_ROWS: RowRange = [0, Number.MAX_SAFE_INTEGER];

/**
 * Brings the rows of these ranges over from a database that may be damaged, under the ids that they have there, and
 * answers which ranges could not be read. A row that is there already stays.
 */
export function takeRows(db: Database, source: Database, table: KeptTable, ranges: readonly RowRange[]): RowRange[] {
  const { name, condition } = table;
  try {
    const stored = new Set(columnsOf(source, name));
    const columns = columnsOf(db, name).filter((column) => stored.has(column));
    if (columns.length === 0) return [...ranges];
    const list = ["rowid", ...columns].join(", ");
    const add = db.prepare(`INSERT OR IGNORE INTO ${name} (${list}) VALUES (?${", ?".repeat(columns.length)})`);
    const select = source
      .prepare<[number, number], [rowId: number, ...unknown[]]>(
        `SELECT ${list} FROM ${name} WHERE rowid BETWEEN ? AND ? AND ${condition} ORDER BY rowid`,
      )
      .raw();
    return ranges.flatMap(([first, last]) => {
      const unread: RowRange[] = [];
      for (let next = first; next <= last; ) {
        try {
          for (const row of select.iterate(next, last)) {
            const [rowId] = row;
            // Half overwritten, it is no longer a row of this table.
            if (add.run(row).changes === 0) unread.push([rowId, rowId]);
            next = rowId + 1;
          }
          break;
        } catch (error) {
          if (!isDamage(error)) throw error;
          const readable = nextReadable((from) => select.get(from, last), next, last);
          unread.push([next, readable - 1]);
          next = readable;
        }
      }
      return unread;
    });
  } catch (error) {
    if (!isDamage(error)) throw error;
    return [...ranges];
  }
}

/** The first row id behind `damaged` from which on something can be read again, found in ever longer steps. */
function nextReadable(read: (from: number) => unknown, damaged: number, last: number): number {
  const isReadable = (from: number) => {
    try {
      read(from);
      return true;
    } catch (error) {
      if (!isDamage(error)) throw error;
      return false;
    }
  };
  let unreadable = damaged;
  let readable = damaged + 1;
  for (let step = 1; readable <= last && !isReadable(readable); step *= 2) {
    unreadable = readable;
    readable = Math.min(readable + step, last + 1);
  }
  while (readable - unreadable > 1) {
    const middle = Math.floor((unreadable + readable) / 2);
    if (isReadable(middle)) readable = middle;
    else unreadable = middle;
  }
  return readable;
}

/** Whether the file itself is at fault. */
export const isDamage = (error: unknown): boolean =>
  error instanceof Error && "code" in error && /^SQLITE_(CORRUPT|NOTADB)/.test(String(error.code));
