import type { Database } from "better-sqlite3";
import { vectorIdOf } from "./entry-ids";

/** By their own ids: any other way to find them walks through the vectors of all projects. */
export function deleteVectors(db: Database, entryIds: readonly string[]): void {
  const remove = db.prepare("DELETE FROM entry_vec WHERE vector_id = ?");
  for (const entryId of entryIds)
    for (const kind of ["body", "identity", "chunk"] as const) remove.run(vectorIdOf(entryId, kind));
}
