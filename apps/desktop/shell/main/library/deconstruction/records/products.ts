import {
  type DeconProductRow,
  deconArcsPayloadSchema,
  deconChapterLabelsSchema,
  deconFindingsSchema,
  deconProductRowSchema,
  deconStatsPayloadSchema,
  deconStylePayloadSchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import type { StoryDatabase } from "../../../ground/database/connection";
import { createRecordTable } from "./record-table";

const products = createRecordTable(deconProductRowSchema, {
  name: "tessary_decon_product",
  key: ["jobId", "pass", "unit"],
  columns: { jobId: "job_id", pass: "pass", unit: "unit", payload: "payload_json", updatedAt: "updated_at" },
});

/** What a pass finds in one unit: chapter labels, arcs, statistics, findings of a dimension, the style. */
export function createProducts({ getDb }: Pick<StoryDatabase, "getDb">) {
  return {
    /** False when the product is not one of its pass and unit. Nothing is stored then. */
    upsertDeconProduct(row: DeconProductRow): boolean {
      if (row.payload === undefined || !deconProductRowSchema.safeParse(row).success) return false;
      if (!deconProductPayloadSchemaFor(row.pass, row.unit)?.safeParse(row.payload).success) return false;
      products.upsert(getDb(), row);
      return true;
    },

    getDeconProduct: (jobId: string, pass: string, unit: string): DeconProductRow | null =>
      products.get(getDb(), jobId, pass, unit),

    /** By pass, then by unit, both as texts: "10" comes before "2". */
    listDeconProducts(jobId: string, { pass, unit }: { pass?: string; unit?: string } = {}): DeconProductRow[] {
      const narrowed = Object.entries({ job_id: jobId, pass, unit }).filter((entry) => entry[1] !== undefined);
      const where = narrowed.map(([column]) => `${column} = ?`).join(" AND ");
      const values = narrowed.map(([, value]) => String(value));
      return products.list(getDb(), `WHERE ${where} ORDER BY pass, unit`, ...values);
    },

    listDeconProductPasses: (jobId: string): string[] =>
      getDb()
        .prepare<[string], string>("SELECT DISTINCT pass FROM tessary_decon_product WHERE job_id = ? ORDER BY pass")
        .pluck()
        .all(jobId),

    /** All units of a pass in the same order, with pauses for the window. */
    readDeconProducts: (jobId: string, pass: string): Promise<DeconProductRow[]> =>
      products.listInTurns(getDb(), "WHERE job_id = ? AND pass = ? ORDER BY unit", jobId, pass),
  };
}

const CHAPTER_UNIT = /^\d+$/;
const FINDINGS_UNIT = /^(?:(?:ch|arc):\d+|all)$/;

/** Undefined when the pass leaves no product of such a unit. */
export function deconProductPayloadSchemaFor(pass: string, unit: string): z.ZodType | undefined {
  if (pass === "p3a") return CHAPTER_UNIT.test(unit) ? deconChapterLabelsSchema : undefined;
  if (pass === "p3b" && unit === "arcs") return deconArcsPayloadSchema;
  if (pass === "p3b" && unit === "stats") return deconStatsPayloadSchema;
  if (pass === "p4:style") return unit === "all" ? deconStylePayloadSchema : undefined;
  return pass.startsWith("p4:") && FINDINGS_UNIT.test(unit) ? deconFindingsSchema : undefined;
}
