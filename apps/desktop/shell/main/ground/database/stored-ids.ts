import type { Database } from "better-sqlite3";

// Entry, card, asset, promise and slice ids are unique within their project only, and a copied project shares all of
// them with its original; the tables are keyed by these ids over all projects. So an id is stored as it is while no
// other project holds it, else with "@" and the project id behind it.

/** Columns whose values are unique over all projects. Their tables have a `project_id`. */
const ID_COLUMNS = {
  tessary_entry: "entry_id",
  tessary_relation: "relation_id",
  tessary_foreshadow: "foreshadow_id",
  tessary_world_slice: "id",
} as const;

type KeyedTable = keyof typeof ID_COLUMNS;

/** The id under which the project's row is stored, or would be: it never leads to the row of another project. */
export function storedId(db: Database, table: KeyedTable, projectId: string, id: string): string {
  return storedIdsIn(db, table, projectId)(id);
}

/** The same for many ids of one project, in a fraction of the time. */
export function storedIdsIn(db: Database, table: KeyedTable, projectId: string): (id: string) => string {
  const column = ID_COLUMNS[table];
  const findHolders = db
    .prepare<[string, string], [id: string, projectId: string]>(
      `SELECT ${column}, project_id FROM ${table} WHERE ${column} IN (?, ?)`,
    )
    .raw();
  return (id) => {
    const marked = `${id}@${projectId}`;
    // An id that looks like a marked one could be taken for another project's.
    if (/@\d+$/.test(id)) return marked;
    const holders = new Map(findHolders.all(id, marked));
    const isFree = !holders.has(marked) && (holders.get(id) ?? projectId) === projectId;
    return isFree ? id : marked;
  };
}

/** The id as its project knows it, as an SQL expression over the column that stores it. */
export function plainId(column: string, projectColumn = "project_id"): string {
  const mark = `'@' || ${projectColumn}`;
  return `iif(substr(${column}, -length(${mark})) = ${mark}, substr(${column}, 1, length(${column}) - length(${mark})), ${column})`;
}
