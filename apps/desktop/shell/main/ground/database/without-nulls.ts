/** A record for a row whose optional columns hold NULL where the record has no field. */
export function withoutNulls<Row extends object>(row: Row): Row {
  const record: Partial<Row> = {};
  for (const column in row) if (row[column] !== null) record[column] = row[column];
  // Only columns of optional fields can hold NULL.
  return record as Row;
}
