/*
 * Offers the stored arc audits as two tool handlers, one that lists the latest summaries and one
 * that records a new audit. A recorded audit is parsed, checked for a fitting pair of audit kind
 * and arc kind, and only then passed to the handler that needs a registered project and writes the
 * row. A query reads the rows back and tells them twice: as short summary lines and as whole JSON
 * lines.
 */
import {
  listOf,
  queryArcSummaryRequestSchema,
  type RecordArcAuditRequest,
  recordArcAuditRequestSchema,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { checkedHandler } from "../../workspace/tool-calls/checked-handler";
import { type RegisteredProjectNeeds, registeredProjectTool } from "../../workspace/tool-calls/registered-project";
import type { ToolHandler, ToolReply } from "../../workspace/tool-calls/tool-handler";
import { latestWithinBounds, refusal, refuseParameters } from "../../workspace/tool-calls/tool-replies";
import { type ArcSummary, createArcSummaries } from "./arc-summaries";

export interface ArcSummaryToolNeeds extends RegisteredProjectNeeds {
  database: Pick<StoryDatabase, "getDb">;
}

/**
 * Follows a subject chosen in the query, either one arc or the whole project, so it cannot stand
 * as a sentence by itself.
 */
const MATERIALIZED = "尚无已物化的弧审摘要（卷弧闭合大审 / 停滞专注审触发后落 tessary_arc_summary）。";

/** What the audits of arcs have found, told and recorded. */
export function createArcSummaryTools(needs: ArcSummaryToolNeeds): [toolId: string, handler: ToolHandler][] {
  const { upsertArcSummary, listLatestArcSummaries } = createArcSummaries(needs.database);
  // Taken apart into id and handler so that the handler can be wrapped in the check at the end of
  // the returned list.
  const [recordId, recordAudit] = registeredProjectTool(needs, {
    toolId: "record_arc_audit",
    parameters: recordArcAuditRequestSchema,
    unregistered: "当前项目未注册到数据库，无法记录弧审摘要。",
    failure: { output: "弧审摘要记录失败", reason: "upsert_failed" },
    subject: ({ result: { arcRef } }) => ({ arcRef }),
    work({ auditKind, result }, { projectId }) {
      const { arcRef, arcKind, span, findings, degraded } = result;
      // Recording an arc's span #3-#8 and then #1-#8 with the same kind of audit leaves one row,
      // the second; #3-#12 adds another.
      upsertArcSummary(projectId, auditKind, result);
      const label = `${arcRef}〔${arcKind}/${auditKind}〕span #${span.fromEpisodeIndex}-#${span.toEpisodeIndex}`;
      return {
        title: "record_arc_audit",
        output: `弧审摘要已记录（${label}，findings ${findings.length}${degraded ? "，degraded" : ""}）。`,
        metadata: { ok: true, arcRef, auditKind, findingsCount: findings.length },
      };
    },
  });

  return [
    registeredProjectTool(needs, {
      toolId: "query_arc_summary",
      parameters: queryArcSummaryRequestSchema,
      unregistered: "当前项目未注册到数据库，无法读取弧审摘要。",
      failure: { output: "弧审摘要查询失败", reason: "list_failed" },
      work({ arcRef }, { projectId }) {
        const summaries = listLatestArcSummaries(projectId, arcRef);
        const metadata = { ok: true, count: summaries.length, summaries };
        // Finding nothing is a normal answer: `ok` stays true and the count is 0.
        if (summaries.length === 0) {
          const where = arcRef ? `弧「${arcRef}」` : "项目";
          return { title: "query_arc_summary", output: `${where}${MATERIALIZED}`, metadata };
        }
        // The whole audits are sorted by their last episode, so ends 12, 5, 8 become 5, 8, 12 and
        // the latest stands last. `toSorted` makes a copy, so the summary lines and the metadata
        // keep the order by arc. Every summary has its short line, whichever whole audits are
        // passed to the callback.
        return {
          title: `query_arc_summary (${summaries.length})`,
          output: latestWithinBounds(
            summaries.toSorted((one, other) => one.toEpisodeIndex - other.toEpisodeIndex).flatMap(auditLine),
            (lines) => ["## 弧审摘要", ...summaries.map(summaryLine), ...lines].join("\n"),
            "可传 arcRef 只看一条弧。",
          ),
          metadata,
        };
      },
    }),
    [
      recordId,
      // An audit that cannot be right is refused whatever the project.
      checkedHandler(
        recordArcAuditRequestSchema,
        (audit, call) => refuseMismatch(audit) ?? recordAudit({ ...call, params: audit }),
        refuseParameters(recordId, needs.log),
      ),
    ],
  ];
}

/** Only volumes are audited when they close, and only the other arcs when they stand still. */
function refuseMismatch({ auditKind, result: { arcKind } }: RecordArcAuditRequest): ToolReply | undefined {
  // Both comparisons must agree: closure with volume passes (true, true), stagnation with line
  // passes (false, false), closure with growth is refused.
  if ((auditKind === "closure") === (arcKind === "volume")) return undefined;
  const output = `弧审记录被拒：auditKind=${auditKind} 与 result.arcKind=${arcKind} 不匹配（closure 审对应 volume 弧 / stagnation 审对应 line|growth 弧）。`;
  return refusal("record_arc_audit", output, "kind_mismatch");
}

function summaryLine(summary: ArcSummary): string {
  const { arcRef, arcKind, auditKind, fromEpisodeIndex, toEpisodeIndex, result, tokenEstimate } = summary;
  // An unreadable result shows "?", since 0 would read as an audit that found nothing.
  const findings = result ? listOf(result.findings).length : "?";
  // The estimate was stored with the audit, a quarter of its JSON length rounded up: 1001
  // characters give 251.
  const size = `≈${tokenEstimate} tokens${flagOf(result)}`;
  return `- ${arcRef}〔${arcKind}/${auditKind}〕span #${fromEpisodeIndex}-#${toEpisodeIndex} — findings ${findings}（${size}）`;
}

/** What the audit has found, whole. */
function auditLine({ auditKind, result }: ArcSummary): string[] {
  // An unreadable result gives an empty list, which `flatMap` drops; that audit is then told by
  // its summary line alone.
  return result ? [JSON.stringify({ auditKind, ...result })] : [];
}

function flagOf(result: ArcSummary["result"]): string {
  if (!result) return "；⚠ result JSON 损坏";
  // Only the boolean true counts, because the stored record is not checked against the schema when
  // it is read back.
  return result.degraded === true ? "；⚠ degraded（大审 parse 失败，findings 空非真无发现）" : "";
}
