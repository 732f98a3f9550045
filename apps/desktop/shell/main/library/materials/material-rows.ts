/*
 * Names the columns under which materials are selected and turns the selected rows into checked
 * objects, either short ones for lists or full ones with chapters and spans, giving undefined
 * where a row does not fit the schema.
 */
import { type Material, materialSchema, parseJson } from "@tessary/shared-contracts";
import { plainId } from "../../ground/database/stored-ids";

/** What lists need of a material: its chapters can be thousands. */
export type MaterialSummaryRow = Omit<Material, "chapters" | "chunkSpans"> & { chapterCount: number };

/** A row as it is selected by these columns. */
export type StoredRow = Record<string, unknown> & { materialId: string; sourcePath?: string };

export const SOURCE_COLUMNS = `material_id AS materialId, ${plainId("source_path")} AS sourcePath`;
export const SUMMARY_COLUMNS = `material_id AS materialId, scope, project_id AS projectId, kind, name, format,
  provenance_json AS provenance, quality_json AS quality, content_hash AS contentHash, status`;
export const LONG_COLUMNS = "chapters_json AS chapters, chunk_spans_json AS chunkSpans";
/**
 * The check comes first because json_array_length raises an error on malformed JSON; such a row
 * counts as having 0 passages.
 */
export const CHUNK_COUNT = "iif(json_valid(chunk_spans_json), json_array_length(chunk_spans_json), 0)";

const summarySchema = materialSchema.omit({ chapters: true, chunkSpans: true });

/**
 * A column that was not selected arrives here as the text "undefined", which is not valid JSON.
 */
const parsed = (json: unknown): unknown => parseJson(String(json));

export function rowToSummaryRow(row: StoredRow): MaterialSummaryRow | undefined {
  const provenance = parsed(row.provenance);
  const { data } = summarySchema.safeParse({ ...row, provenance, quality: parsed(row.quality) });
  return data && { ...data, chapterCount: Number(row.chapterCount) };
}

/** Nothing for a row that cannot be read. */
export function rowToMaterial(row: StoredRow): Material | undefined {
  return materialSchema.safeParse({
    ...row,
    provenance: parsed(row.provenance),
    quality: parsed(row.quality),
    chapters: parsed(row.chapters),
    chunkSpans: parsed(row.chunkSpans),
  }).data;
}
