import { type ArcBeat, arcBeatSchema, isRecord, recordOf, recordsIn, validItems } from "@tessary/shared-contracts";
import { callTool } from "../tools/call-tool";

/** The latest audit of one kind that an arc has had. */
export interface ArcAuditRow {
  arcRef: string;
  auditKind: string;
  fromEpisodeIndex: number;
  toEpisodeIndex: number;
  /** An ISO time. */
  producedAt: string;
  /** As it was stored, unchecked. */
  result?: Record<string, unknown>;
}

/** Undefined where the ledger cannot be read. */
export async function fetchArcAuditRowsViaTool(projectPath: string): Promise<ArcAuditRow[] | undefined> {
  const warning = "fetchArcAuditRowsViaTool: query_arc_summary failed → no audits known";
  const { metadata } = await callTool("query_arc_summary", {}, { projectPath, warning });
  return Array.isArray(metadata?.summaries) ? recordsIn(metadata.summaries).flatMap(auditRow) : undefined;
}

function auditRow(summary: Record<string, unknown>): ArcAuditRow[] {
  const { arcRef, auditKind, fromEpisodeIndex, toEpisodeIndex, producedAt, result, corruptPayload } = summary;
  if (typeof arcRef !== "string" || typeof auditKind !== "string" || corruptPayload === true) return [];
  return [
    {
      arcRef,
      auditKind,
      fromEpisodeIndex: typeof fromEpisodeIndex === "number" ? fromEpisodeIndex : 0,
      toEpisodeIndex: typeof toEpisodeIndex === "number" ? toEpisodeIndex : 0,
      producedAt: typeof producedAt === "string" ? producedAt : "",
      result: recordOf(result),
    },
  ];
}

/** The latest beats of all arcs, or of one. Undefined where the ledger cannot be read. */
export async function fetchArcBeatsViaTool(
  projectPath: string,
  narrow: { arcRef?: string } = {},
): Promise<ArcBeat[] | undefined> {
  const warning = "fetchArcBeatsViaTool: query_arc failed → no beats known";
  const { metadata } = await callTool("query_arc", narrow, { projectPath, warning });
  return Array.isArray(metadata?.beats) ? validItems(arcBeatSchema, metadata.beats) : undefined;
}

/** What the last audit held against its arc. One without findings hides the older ones. */
export async function fetchLatestArcAuditFindings(projectPath: string): Promise<unknown[] | undefined> {
  const rows = await fetchArcAuditRowsViaTool(projectPath);
  const latest = latestOf(rows?.filter(({ result }) => Array.isArray(result?.findings)));
  const findings = latest?.result?.findings;
  return Array.isArray(findings) && findings.length > 0 ? findings : undefined;
}

export function formatArcFeedback(findings: readonly unknown[] | undefined): string {
  return findings && findings.length > 0 ? JSON.stringify(findings) : "";
}

/** The volume that was closed last, retold, as JSON for the chapter's run. */
export async function fetchLatestArcSnapshotProjection(projectPath: string): Promise<string | undefined> {
  const rows = await fetchArcAuditRowsViaTool(projectPath);
  const latest = latestOf(
    rows?.filter(({ auditKind, result }) => auditKind === "closure" && isRecord(result?.arcSummary)),
  );
  if (!latest) return undefined;
  const { arcRef, fromEpisodeIndex, toEpisodeIndex, result } = latest;
  const { synopsis, lineSections, openThreads } = recordOf(result?.arcSummary) ?? {};
  return JSON.stringify({ arcRef, span: { fromEpisodeIndex, toEpisodeIndex }, synopsis, lineSections, openThreads });
}

/** Of several from the same moment, the first. */
function latestOf(rows: readonly ArcAuditRow[] = []): ArcAuditRow | undefined {
  return rows.reduce<ArcAuditRow | undefined>(
    (latest, row) => (latest && latest.producedAt >= row.producedAt ? latest : row),
    undefined,
  );
}
