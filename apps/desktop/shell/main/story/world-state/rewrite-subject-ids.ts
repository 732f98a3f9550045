/*
 * Replaces former subject ids inside stored JSON after subjects were merged. The three exported
 * functions choose table, column and rows, and `rewriteJson` reads, rewrites and writes back.
 * Patch values and checkpoint states hold ids only as references with a prefix, while chapter
 * summaries also have lists whose entries name a subject by its bare id.
 */
import { isRecord, type JsonValue, parseJson, WORLD_SUBJECT_REF_PREFIX } from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import { rewriteSubjectRefsInValue } from "./subject-references";

/** Former ids of subjects, each with the one that it has now. */
type NewIds = ReadonlyMap<string, string>;

// Each of these answers how many rows it changed.

export function rewritePatchValues(db: Database, projectId: string, newIds: NewIds): number {
  return rewriteReferences(db, "tessary_world_patch", "value", projectId, newIds);
}

export function rewriteCheckpointStates(db: Database, projectId: string, newIds: NewIds): number {
  return rewriteReferences(db, "tessary_world_checkpoint", "state", projectId, newIds);
}

export function rewriteChapterSummaries(db: Database, projectId: string, newIds: NewIds): number {
  // Takes every summary of the project: a bare `subjectId` has no prefix by which the rows could
  // be narrowed down.
  return rewriteJson(db, "tessary_chapter_summary", "summary", "project_id = ?", [projectId], (summary) => {
    const rewritten = rewriteSubjectRefsInValue(summary, (id) => newIds.get(id));
    return isRecord(rewritten) ? rewriteSubjectLists(rewritten, newIds) : summary;
  });
}

/**
 * The search for the prefix spares parsing rows without references. Table and column become part
 * of the SQL text, so they must be fixed names; values are bound.
 */
function rewriteReferences(db: Database, table: string, column: string, projectId: string, newIds: NewIds): number {
  const condition = `project_id = ? AND instr(${column}, ?) > 0`;
  return rewriteJson(db, table, column, condition, [projectId, WORLD_SUBJECT_REF_PREFIX], (value) =>
    rewriteSubjectRefsInValue(value, (id) => newIds.get(id)),
  );
}

/** Passes over texts that cannot be read. */
function rewriteJson(
  db: Database,
  table: string,
  column: string,
  condition: string,
  values: string[],
  rewrite: (value: JsonValue) => JsonValue,
): number {
  const rows = db
    .prepare<string[], { rowid: number; text: string }>(
      `SELECT rowid, ${column} AS text FROM ${table} WHERE ${condition}`,
    )
    .all(...values);
  const write = db.prepare(`UPDATE ${table} SET ${column} = ? WHERE rowid = ?`);
  const changed = rows.flatMap(({ rowid, text }) => {
    // Whatever a JSON text holds is a JSON value.
    const value = parseJson(text) as JsonValue | undefined;
    if (value === undefined) return [];
    // Both sides are serialised anew, so that mere differences in spacing of the stored text do
    // not count as a change.
    const rewritten = JSON.stringify(rewrite(value));
    return rewritten === JSON.stringify(value) ? [] : [{ rowid, rewritten }];
  });
  for (const { rowid, rewritten } of changed) write.run(rewritten, rowid);
  return changed.length;
}

/** The lists of a chapter summary that tell of subjects, and whether each subject stands in them once. */
const SUBJECT_LISTS = { characterEndStates: true, oracleDormant: true, newEntities: true, relationshipChanges: false };

function rewriteSubjectLists(summary: Record<string, JsonValue>, newIds: NewIds): Record<string, JsonValue> {
  const lists = Object.entries(SUBJECT_LISTS).flatMap(([name, holdsSubjectsOnce]) => {
    const entries = summary[name];
    if (!Array.isArray(entries)) return [];
    const seen = new Set<JsonValue>();
    const rewritten = entries.flatMap((entry) => {
      if (!isRecord(entry) || typeof entry.subjectId !== "string") return [entry];
      const subjectId = newIds.get(entry.subjectId) ?? entry.subjectId;
      // The first entry of a subject stays: `Lin Feng` and `lin_feng` become one end state, but
      // remain two relationship changes.
      if (holdsSubjectsOnce && seen.has(subjectId)) return [];
      seen.add(subjectId);
      return [{ ...entry, subjectId }];
    });
    return [[name, rewritten] as const];
  });
  // Spreading keeps replaced keys in their places, so an untouched summary serialises the same and
  // is not written.
  return { ...summary, ...Object.fromEntries(lists) };
}
