import { parseJson } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { z } from "zod";
import { keptStatement } from "../../../ground/database/kept-statement";
import { mapInTurns } from "../../../ground/in-turns";

interface RecordTableShape<Fields extends string> {
  name: string;
  /** Those that name a record, in the order of the table's primary key. */
  key: readonly Fields[];
  /** Columns by field. One that ends in "_json" holds the field's value as JSON text. */
  columns: Readonly<Record<Fields, string>>;
  /** Keeps its first value when the record is stored again. */
  writtenOnce?: Fields;
}

/**
 * Records of one schema in a table. They are stored as they are given. A row that does not read back as a record counts
 * as absent, and lists leave it out.
 */
export function createRecordTable<Schema extends z.ZodObject>(
  schema: Schema,
  { name, key, columns, writtenOnce }: RecordTableShape<keyof z.output<Schema> & string>,
) {
  type Stored = z.output<Schema>;
  const fields = Object.entries<string>(columns).map(
    ([field, column]) => [field, column, column.endsWith("_json")] as const,
  );
  const columnsOf = (names: readonly string[]) => fields.filter(([field]) => names.includes(field)).map(([, at]) => at);
  const allColumns = fields.map(([, column]) => column);
  const keyColumns = columnsOf(key);
  const renewed = fields
    .filter(([field]) => !key.some((name) => name === field) && field !== writtenOnce)
    .map(([, column]) => `${column} = excluded.${column}`);

  const insert = `INSERT INTO ${name} (${allColumns.join(", ")}) VALUES (${allColumns.map(() => "?").join(", ")})`;
  const select = `SELECT ${allColumns.join(", ")} FROM ${name}`;
  const selectOne = `${select} WHERE ${keyColumns.map((column) => `${column} = ?`).join(" AND ")}`;
  const upsert = `${insert} ON CONFLICT (${keyColumns.join(", ")}) DO UPDATE SET ${renewed.join(", ")}`;

  const read = (values: readonly unknown[]): Stored | undefined => {
    const record: Record<string, unknown> = {};
    for (const [at, [field, , isJson]] of fields.entries()) {
      const value = isJson ? parseJson(String(values[at])) : values[at];
      if (value === undefined) return undefined;
      record[field] = value;
    }
    return schema.safeParse(record).data;
  };

  const write = (db: Database, sql: string, records: readonly Stored[]): void => {
    const statement = keptStatement(db, sql);
    for (const record of records) {
      const given: Record<string, unknown> = record;
      statement.run(
        ...fields.map(([field, , isJson]) => (isJson ? JSON.stringify(given[field]) : given[field]) ?? null),
      );
    }
  };

  type Values = readonly (string | number)[];
  const rowsOf = (db: Database, sql: string) => keptStatement<unknown[], unknown[]>(db, sql).raw();
  const isRecord = (record: Stored | undefined): record is Stored => record !== undefined;

  return {
    /** `rest` follows the name of the table: conditions and order. */
    list: (db: Database, rest: string, ...values: Values): Stored[] =>
      rowsOf(db, `${select} ${rest}`)
        .all(...values)
        .map(read)
        .filter(isRecord),

    /** The same with pauses for the window, for what a long novel has by the thousand. */
    async listInTurns(db: Database, rest: string, ...values: Values): Promise<Stored[]> {
      const keys = rowsOf(db, `SELECT ${keyColumns.join(", ")} FROM ${name} ${rest}`).all(...values);
      const one = rowsOf(db, selectOne);
      const found = await mapInTurns(keys, (ofRow) => {
        const row = one.get(...ofRow);
        return row && read(row);
      });
      return found.filter(isRecord);
    },

    /** `values` are those of the key. */
    get(db: Database, ...values: Values): Stored | null {
      const row = rowsOf(db, selectOne).get(...values);
      return (row && read(row)) ?? null;
    },

    /** Fails when there is a record of the same key. */
    insert: (db: Database, records: readonly Stored[]): void => write(db, insert, records),
    upsert: (db: Database, ...records: readonly Stored[]): void => write(db, upsert, records),
    /** Leaves the rows alone for which `condition` does not hold. */
    upsertWhere: (db: Database, condition: string, records: readonly Stored[]): void =>
      write(db, `${upsert} WHERE ${condition}`, records),
  };
}
