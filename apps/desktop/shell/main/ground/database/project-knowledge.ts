import type { Database } from "better-sqlite3";
import { columnsOf } from "./kept-copy/kept-tables";
import { plainId } from "./stored-ids";

interface KnowledgeTable {
  name: string;
  /** Columns with another value in a copy, as SQL expressions. */
  changed?: Readonly<Record<string, string>>;
  /** Which of the project's rows, as an SQL condition. */
  condition?: string;
}

/** The ids of a copy are taken already, by the original. */
const markedId = (column: string) => `${plainId(column)} || '@' || @copyId`;

/**
 * What the author noted of a project's pictures, and what its chapters have told: none of it lies in the project's folder,
 * and to learn it anew, models would have to read the whole book. What is folded from these rows is made when it is needed,
 * and the other entries of the search when the project is opened.
 */
const KNOWLEDGE: readonly KnowledgeTable[] = [
  { name: "project_assets", changed: { source_task_id: "NULL" } },
  { name: "tessary_world_subject" },
  { name: "tessary_world_slice", changed: { id: markedId("id") } },
  { name: "tessary_world_patch", changed: { id: "lower(hex(randomblob(16)))", slice_id: markedId("slice_id") } },
  { name: "tessary_chapter_summary" },
  { name: "tessary_chapter_synopsis" },
  { name: "tessary_mention" },
  { name: "tessary_mention_signals" },
  { name: "tessary_feedback_ledger" },
  { name: "tessary_arc_summary" },
  {
    name: "tessary_entry",
    condition: "source_kind IN ('asset_card', 'chapter_summary')",
    changed: {
      entry_id: `iif(source_kind = 'chapter_summary', @copyId || substr(entry_id, length(project_id) + 1), ${markedId("entry_id")})`,
      // The copy has no vectors yet.
      content_hash: "NULL",
      model: "NULL",
      dim: "NULL",
    },
  },
];

/** Has a copied project know what the original knows. */
export function copyKnowledge(db: Database, projectId: string, copyId: string): void {
  for (const { name, changed = {}, condition = "TRUE" } of KNOWLEDGE) {
    const columns = columnsOf(db, name);
    const values = columns.map((column) => (column === "project_id" ? "@copyId" : (changed[column] ?? column)));
    // A change's row number tells its place in the order of writing.
    db.prepare(
      `INSERT INTO ${name} (${columns.join(", ")}) SELECT ${values.join(", ")} FROM ${name}
       WHERE project_id = @projectId AND ${condition} ORDER BY rowid`,
    ).run({ projectId, copyId });
  }
}

export function deleteKnowledge(db: Database, projectId: string): void {
  for (const { name, condition = "TRUE" } of KNOWLEDGE) {
    db.prepare(`DELETE FROM ${name} WHERE project_id = ? AND ${condition}`).run(projectId);
  }
}
