import { setImmediate as nextTurn } from "node:timers/promises";
import type { StoryDatabase } from "../../../ground/database/connection";
import type { createCanonEntries } from "./canon-entries";
import { OF_MATERIAL } from "./job-rows";
import type { createTextFacts } from "./text-facts";

type Neighbours = Pick<ReturnType<typeof createCanonEntries>, "deleteDeconCanonEntriesByMaterial"> &
  Pick<ReturnType<typeof createTextFacts>, "deleteDeconTextFactsByMaterial">;

/** What a job itself has found. What it knows of the text stays, for other jobs over the same text. */
const RESULTS_OF_JOB = ["tessary_decon_product", "tessary_decon_report", "tessary_canon_entry"];
const ROWS_OF_JOB = [...RESULTS_OF_JOB, "tessary_decon_pass_state", "tessary_decon_review", "tessary_decon_job"];

const AFTER_FIRST_PASSES = "pass NOT IN ('p1a', 'p1b', 'p1c')";
const ROWS_TOGETHER = 200;

/** Deletions that take more than one table. Each happens as a whole or not at all. */
export function createRecordDeletion(
  { getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">,
  { deleteDeconCanonEntriesByMaterial, deleteDeconTextFactsByMaterial }: Neighbours,
) {
  const removeInPortions = async (table: string, condition: string, value: string): Promise<void> => {
    const some = `SELECT rowid FROM ${table} WHERE ${condition} LIMIT ${ROWS_TOGETHER}`;
    const remove = getDb().prepare(`DELETE FROM ${table} WHERE rowid IN (${some})`);
    while (remove.run(value).changes > 0) await nextTurn();
  };

  /**
   * For results that are given up: takes them away in portions, so that the deletion which follows as a whole does not
   * hold up the window. States go first: none may say "done" of a result that is gone.
   */
  const emptyDeconJob = async (jobId: string): Promise<void> => {
    await removeInPortions("tessary_decon_pass_state", `job_id = ? AND ${AFTER_FIRST_PASSES}`, jobId);
    await removeInPortions("tessary_decon_product", "job_id = ?", jobId);
    await removeInPortions("tessary_decon_report", "job_id = ?", jobId);
  };

  return {
    emptyDeconJob,
    /** The same for all jobs of a material and for what they know of its text. */
    async emptyDeconMaterial(materialId: string): Promise<void> {
      const jobIds = getDb()
        .prepare<[string], string>(`SELECT job_id FROM tessary_decon_job WHERE ${OF_MATERIAL}`)
        .pluck()
        .all(materialId);
      for (const jobId of jobIds) await emptyDeconJob(jobId);
      await removeInPortions("tessary_decon_facts", OF_MATERIAL, materialId);
    },

    deleteDeconJobCascade: (jobId: string): void =>
      transaction((db) => {
        for (const table of ROWS_OF_JOB) db.prepare(`DELETE FROM ${table} WHERE job_id = ?`).run(jobId);
      }),

    /** Leaves a job as if it had only read the text. Whether those readings still hold is told by their hashes. */
    resetDeconRerunState: (jobId: string, updatedAt = new Date().toISOString()): void =>
      transaction((db) => {
        db.prepare(`DELETE FROM tessary_decon_pass_state WHERE job_id = ? AND ${AFTER_FIRST_PASSES}`).run(jobId);
        for (const table of RESULTS_OF_JOB) db.prepare(`DELETE FROM ${table} WHERE job_id = ?`).run(jobId);
        db.prepare(
          `UPDATE tessary_decon_review SET status = 'pending', note = NULL, updated_at = ?
           WHERE job_id = ? AND status <> 'off'`,
        ).run(updatedAt, jobId);
      }),

    /** Leaves nothing of the material: neither its jobs nor what they know of its text. */
    deleteDeconProductsByMaterial: (materialId: string): void =>
      transaction((db) => {
        deleteDeconCanonEntriesByMaterial(materialId);
        const jobs = `SELECT job_id FROM tessary_decon_job WHERE ${OF_MATERIAL}`;
        // The jobs are the last of these tables: until then they tell which rows are meant.
        for (const table of ROWS_OF_JOB) db.prepare(`DELETE FROM ${table} WHERE job_id IN (${jobs})`).run(materialId);
        deleteDeconTextFactsByMaterial(materialId);
      }),

    /** For jobs whose material is gone, but whose records could not be deleted. Answers how many changed. */
    failDeconJobsByMaterialForCleanup: (materialId: string, note: string, updatedAt: string): number =>
      getDb()
        .prepare(
          `UPDATE tessary_decon_job SET status = 'failed', error = ?, updated_at = ?
           WHERE ${OF_MATERIAL} AND status IN ('pending', 'running', 'paused', 'capped', 'done')`,
        )
        .run(note, updatedAt, materialId).changes,
  };
}
