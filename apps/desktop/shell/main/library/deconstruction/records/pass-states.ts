import {
  DECON_PASS_UNIT_ALL,
  type DeconPassState,
  deconPassStateSchema,
  isIllegalDeconAllUnitPass,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { mapInTurns } from "../../../ground/in-turns";
import { createRecordTable } from "./record-table";

const passStates = createRecordTable(deconPassStateSchema, {
  name: "tessary_decon_pass_state",
  key: ["jobId", "pass", "unit"],
  columns: {
    jobId: "job_id",
    pass: "pass",
    unit: "unit",
    status: "status",
    outputRef: "output_ref",
    outputHash: "output_hash",
    updatedAt: "updated_at",
  },
});

/** From one to the next by the table's key: `DISTINCT` would look at each unit. */
const PASSES_OF_JOB = `
  WITH RECURSIVE found(pass) AS (
    SELECT min(pass) FROM tessary_decon_pass_state WHERE job_id = @jobId
    UNION ALL
    SELECT (SELECT min(pass) FROM tessary_decon_pass_state WHERE job_id = @jobId AND pass > found.pass)
    FROM found WHERE pass IS NOT NULL
  )
  SELECT pass FROM found WHERE pass IS NOT NULL`;

/** How far each unit of each pass of a job has come. */
export function createPassStates({ getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">) {
  return {
    upsertDeconPassState: (state: DeconPassState): void => passStates.upsert(getDb(), state),
    upsertDeconPassStates: (states: readonly DeconPassState[]): void =>
      transaction((db) => passStates.upsert(db, ...states)),
    /** Units that are done keep their state. */
    upsertUnfinishedDeconPassStates: (states: readonly DeconPassState[]): void =>
      transaction((db) => passStates.upsertWhere(db, "tessary_decon_pass_state.status <> 'done'", states)),

    getDeconPassState: (jobId: string, pass: string, unit: string): DeconPassState | null =>
      passStates.get(getDb(), jobId, pass, unit),
    /** In the order of pass and unit as texts: "10" comes before "2". */
    listDeconPassStates: (jobId: string): DeconPassState[] =>
      passStates.list(getDb(), "WHERE job_id = ? ORDER BY pass, unit", jobId),

    /** The same with pauses for the window. */
    async readDeconPassStates(jobId: string): Promise<DeconPassState[]> {
      const passes = getDb().prepare<[object], string>(PASSES_OF_JOB).pluck().all({ jobId });
      // Pass by pass, as single rows would take three times as long.
      const states = await mapInTurns(passes, (pass) =>
        passStates.list(getDb(), "WHERE job_id = ? AND pass = ? ORDER BY unit", jobId, pass),
      );
      return states.flat();
    },

    listDoneDeconUnits: (jobId: string, pass: string): string[] =>
      getDb()
        .prepare<[string, string], string>(
          "SELECT unit FROM tessary_decon_pass_state WHERE job_id = ? AND pass = ? AND status = 'done'",
        )
        .pluck()
        .all(jobId, pass),

    /** Failures of a whole pass that works unit by unit: no unit would ever replace them. Answers how many there were. */
    deleteDeconIllegalAllFailedPassStates: (jobId: string): number =>
      transaction((db) => {
        const failed = "job_id = ? AND unit = ? AND status = 'failed'";
        const passes = db
          .prepare<[string, string], string>(`SELECT pass FROM tessary_decon_pass_state WHERE ${failed}`)
          .pluck()
          .all(jobId, DECON_PASS_UNIT_ALL)
          .filter(isIllegalDeconAllUnitPass);
        const remove = db.prepare(`DELETE FROM tessary_decon_pass_state WHERE ${failed} AND pass = ?`);
        for (const pass of passes) remove.run(jobId, DECON_PASS_UNIT_ALL, pass);
        return passes.length;
      }),
  };
}
