/**
 * A list that was read again, with the objects of the rows that are as they were, and as the same list when nothing
 * changed: a page then draws only what did.
 */
export function keepUnchangedRows<Row>(before: Row[], now: readonly Row[], idOf: (row: Row) => string): Row[] {
  const known = new Map(before.map((row) => [idOf(row), row]));
  const rows = now.map((row) => {
    const old = known.get(idOf(row));
    return old && JSON.stringify(old) === JSON.stringify(row) ? old : row;
  });
  return rows.length === before.length && rows.every((row, index) => row === before[index]) ? before : rows;
}
