/*
 * Has an agent audit one arc of the story, and turns its reply into a checked result.
 * dispatchArcAudit gathers the audits already in the ledger, shortens them for the prompt, asks
 * the agent and passes the reply to parseArcAuditOutput. Keeping the result is a separate step for
 * the caller, through recordArcAuditViaTool. Failures on either path come back as undefined or
 * false, so the caller has to check for them.
 */
import { type ArcAuditResult, arcAuditResultSchema, listOf, parseJson, recordOf } from "@tessary/shared-contracts";
import { askAgent } from "../child-agents/ask-agent";
import type { ToolContext } from "../contracts/tool";
import type { ToolId } from "../contracts/tool-ids";
import { extractJson } from "../model-calls/extract-json";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import type { ArcAuditKind, AuditedArc } from "./audit-requests";
import { type ArcAuditRow, fetchArcAuditRowsViaTool } from "./read-ledger";

/** What the auditor answers. Which arc it was about is known better here. */
export const ARC_AUDIT_CONTENT_SCHEMA = arcAuditResultSchema.omit({ arcRef: true, arcKind: true, span: true });

const READING_TOOLS: readonly ToolId[] = [
  "chapter_list",
  "chapter_read",
  "query_chapter_summary",
  "query_arc_summary",
  "outline_read",
  "scene_graph_read",
  "query_promise",
];
/**
 * Has to agree with the tools allowed in dispatchArcAudit: this text tells the auditor to call
 * story_decisions_update, the other one forbids writing tools. The same flag picks both.
 */
const REGISTERS_DECISIONS =
  "（autoApply=true：deviation finding 直接调 story_decisions_update 登记，op=register + source=arc-audit + risk 必填）";
const LEAVES_DECISIONS = "（人审档：不调写工具——deviation 只列 findings，工作台会呈「建议登记的决策」给人审）";

export interface ArcAuditOrder extends AuditedArc {
  ctx: ToolContext;
  auditKind: ArcAuditKind;
  /** JSON of what is to be audited. */
  arcContext: string;
  requirement: string;
  /**
   * When true, the auditor may register decisions itself; otherwise it only lists its findings.
   */
  autoApplyFlag: boolean;
}

/** Has an arc read and judged. Undefined when no usable answer came. */
export async function dispatchArcAudit(order: ArcAuditOrder): Promise<ArcAuditResult | undefined> {
  const { ctx, auditKind, arcRef, arcKind, span, arcContext, requirement, autoApplyFlag } = order;
  // Checked before the ledger is read, as nobody could be asked anyway.
  if (!ctx.skillExecutor) return undefined;
  // A ledger that gives no rows is treated like an empty one, and the auditor is then told that
  // this is the first audit.
  const known = (await fetchArcAuditRowsViaTool(ctx.projectPath)) ?? [];
  const { content } = await askAgent(ctx, "arc-audit-agent", {
    variables: {
      arcContext,
      priorSummaries: known.length > 0 ? JSON.stringify(known.map(inShort)) : "（无已物化弧摘要——首次弧审）",
      requirement: `${requirement}${autoApplyFlag ? REGISTERS_DECISIONS : LEAVES_DECISIONS}`,
    },
    allowedTools: autoApplyFlag ? [...READING_TOOLS, "story_decisions_update"] : READING_TOOLS,
    warning: "write_chapter: arc audit failed → this arc is not audited",
    details: { arcRef, auditKind },
  });
  return content === undefined ? undefined : parseArcAuditOutput(content, { arcRef, arcKind, span });
}

/**
 * Earlier audits go into the prompt with a count in place of their findings: a result with three
 * findings is told as findingsCount 3. A synopsis that is not text becomes empty, and only a
 * literal true counts as degraded.
 */
function inShort({ arcRef, auditKind, fromEpisodeIndex, toEpisodeIndex, result }: ArcAuditRow) {
  const synopsis = recordOf(result?.arcSummary)?.synopsis;
  return {
    arcRef,
    auditKind,
    span: { fromEpisodeIndex, toEpisodeIndex },
    synopsis: typeof synopsis === "string" ? synopsis : "",
    findingsCount: listOf(result?.findings).length,
    degraded: result?.degraded === true,
  };
}

/** One malformed finding spoils the reply: half an audit would pass for a whole one. */
export function parseArcAuditOutput(
  content: string,
  { arcRef, arcKind, span }: AuditedArc,
): ArcAuditResult | undefined {
  // safeParse does not throw on a wrong shape; data is then undefined and is handed on as the
  // result.
  const answer = ARC_AUDIT_CONTENT_SCHEMA.safeParse(parseJson(extractJson(content))).data;
  // The arc's own fields are spread last, so they come from the order and not from the reply.
  return answer && { ...answer, arcRef, arcKind, span };
}

/** True when the ledger has it. */
export async function recordArcAuditViaTool(
  ctx: ToolContext,
  auditKind: ArcAuditKind,
  result: ArcAuditResult,
): Promise<boolean> {
  const { arcRef } = result;
  const warning = "write_chapter: record_arc_audit failed → the audit is told but not kept";
  const caller = { projectPath: ctx.projectPath, context: ctx, warning, details: { arcRef } };
  const { metadata, output, error, missing } = await callTool("record_arc_audit", { auditKind, result }, caller);
  // Only an explicit ok counts as kept; a reply without it ends in false.
  if (metadata?.ok === true) return true;
  // A call that threw is in the log already.
  if (missing || error === undefined) logger.warn({ arcRef, auditKind, output }, warning);
  return false;
}
