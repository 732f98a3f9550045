/*
 * Keeps one report per job, kind and unit, checking each against its schema before it is stored.
 * Whole reports go through the shared record table, while the listing runs its own query for a few
 * columns, so texts and anchors stay unread.
 */
import {
  type DeconReportKind,
  type DeconReportMeta,
  type DeconReportRow,
  deconReportKindSchema,
  deconReportRowSchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../../ground/database/connection";
import { createRecordTable } from "./record-table";

/**
 * Storing the same key again overwrites the other columns in place; `anchors` passes through JSON
 * because its column ends in "_json".
 */
const reports = createRecordTable(deconReportRowSchema, {
  name: "tessary_decon_report",
  key: ["jobId", "kind", "unit"],
  columns: {
    jobId: "job_id",
    kind: "kind",
    unit: "unit",
    contentMd: "content_md",
    anchors: "anchors_json",
    dimension: "dimension",
    updatedAt: "updated_at",
  },
});

/** What a job has written for the author to read. */
export function createReports({ getDb }: Pick<StoryDatabase, "getDb">) {
  return {
    /** False when it is no report. Nothing is stored then. */
    upsertDeconReport(row: DeconReportRow): boolean {
      // The table writes unchecked, and a malformed row would later read back as absent.
      if (!deconReportRowSchema.safeParse(row).success) return false;
      reports.upsert(getDb(), row);
      return true;
    },

    // Null also when a stored row no longer fits the schema.
    getDeconReport: (jobId: string, kind: DeconReportKind, unit: string): DeconReportRow | null =>
      reports.get(getDb(), jobId, kind, unit),

    /** By kind, then by unit, both as texts. */
    listDeconReportMetas(jobId: string, kind?: DeconReportKind): DeconReportMeta[] {
      const select = "SELECT kind, unit, dimension, updated_at AS updatedAt FROM tessary_decon_report WHERE job_id = ?";
      // Placeholder and value for `kind` must come and go together. Only `kind` is checked here,
      // so a listed report may still read back as null.
      return getDb()
        .prepare<string[], DeconReportMeta>(`${select} ${kind === undefined ? "" : "AND kind = ?"} ORDER BY kind, unit`)
        .all(jobId, ...(kind === undefined ? [] : [kind]))
        .filter((meta) => deconReportKindSchema.safeParse(meta.kind).success);
    },
  };
}
