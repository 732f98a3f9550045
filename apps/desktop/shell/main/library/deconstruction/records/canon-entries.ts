/*
 * Stores and reads the canon entries of a deconstruction job, grouped by domain. A pass writes a
 * whole domain at once: the old rows go and the new ones come in the same transaction, optionally
 * with the state of the pass. Readers share one builder for the filter and the order, and deletion
 * works by job or by material.
 */
import {
  type DeconCanonDomain,
  type DeconCanonEntry,
  type DeconPassState,
  deconCanonEntrySchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { OF_MATERIAL } from "./job-rows";
import type { createPassStates } from "./pass-states";
import { createRecordTable } from "./record-table";

const canon = createRecordTable(deconCanonEntrySchema, {
  name: "tessary_canon_entry",
  key: ["jobId", "domain", "name"],
  columns: {
    jobId: "job_id",
    domain: "domain",
    name: "name",
    payload: "payload_json",
    anchors: "anchors_json",
    provenance: "provenance_json",
  },
});

/**
 * Returns the end of the query together with its bindings, so that placeholders and values cannot
 * drift apart. With a fixed domain, sorting by name is enough.
 */
const entriesOf = (jobId: string, domain?: DeconCanonDomain): [rest: string, ...values: string[]] =>
  domain === undefined
    ? ["WHERE job_id = ? ORDER BY domain, name", jobId]
    : ["WHERE job_id = ? AND domain = ? ORDER BY name", jobId, domain];

/** What holds in the world of the novel, as one job has found it. */
export function createCanonEntries(
  { getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">,
  { upsertDeconPassState }: Pick<ReturnType<typeof createPassStates>, "upsertDeconPassState">,
) {
  const replaceDeconCanonEntries = (
    jobId: string,
    domain: DeconCanonDomain,
    entries: readonly DeconCanonEntry[],
  ): void =>
    transaction((db) => {
      // Clears by the arguments, while the insert takes job and domain from the entries
      // themselves, so callers must pass entries of this job and domain. An empty list simply
      // empties the domain.
      db.prepare("DELETE FROM tessary_canon_entry WHERE job_id = ? AND domain = ?").run(jobId, domain);
      canon.insert(db, entries);
    });

  return {
    replaceDeconCanonEntries,
    replaceDeconCanonEntriesWithPassState: (
      jobId: string,
      domain: DeconCanonDomain,
      entries: readonly DeconCanonEntry[],
      state: DeconPassState,
    ): void =>
      transaction(() => {
        // Entries and state share the outer transaction, so a pass cannot be recorded as done
        // without the entries it produced.
        replaceDeconCanonEntries(jobId, domain, entries);
        upsertDeconPassState(state);
      }),

    /** By domain, then by name, both as texts. */
    listDeconCanonEntries: (jobId: string, domain?: DeconCanonDomain): DeconCanonEntry[] =>
      canon.list(getDb(), ...entriesOf(jobId, domain)),
    /** The same with pauses for the window: a long novel has thousands of people. */
    readDeconCanonEntries: (jobId: string, domain?: DeconCanonDomain): Promise<DeconCanonEntry[]> =>
      canon.listInTurns(getDb(), ...entriesOf(jobId, domain)),

    deleteDeconCanonEntriesByJob(jobId: string): void {
      getDb().prepare("DELETE FROM tessary_canon_entry WHERE job_id = ?").run(jobId);
    },

    /** Also those that only say in their provenance that they come from the material. */
    deleteDeconCanonEntriesByMaterial(materialId: string): void {
      // The material id is bound twice, for the jobs and for the provenance. The subquery reads
      // the job table, so the jobs must still exist when this runs. The json_valid test keeps
      // json_extract from raising an error on damaged text; such a row compares as NULL and can
      // only be found through its job.
      getDb()
        .prepare(
          `DELETE FROM tessary_canon_entry
           WHERE job_id IN (SELECT job_id FROM tessary_decon_job WHERE ${OF_MATERIAL})
             OR iif(json_valid(provenance_json), json_extract(provenance_json, '$.materialId'), NULL) = ?`,
        )
        .run(materialId, materialId);
    },
  };
}
