/*
 * Turns the findings of one audit into lines of text: defects first, then deviations, then gray
 * ones. The first two groups are worded from the findings alone. Gray findings go to an
 * adjudicator first, together with the arc's span and synopsis, and its opinion stands above them.
 * A group without findings adds no line, so an audit without findings gives an empty array.
 */
import type { ArcAuditFinding, ArcAuditResult, ChapterBrief } from "@tessary/shared-contracts";
import { dispatchAdjudicator, type EscalatedText } from "../adjudication/dispatch-adjudicator";
import type { ToolContext } from "../contracts/tool";
import type { ArcAuditKind } from "./audit-requests";

const AUDIT_LABELS: Record<ArcAuditKind, string> = { closure: "卷弧闭合大审", stagnation: "停滞专注审" };

export interface AuditedChapter {
  ctx: ToolContext;
  autoApplyFlag: boolean;
  summary: EscalatedText;
  chapterBrief: ChapterBrief | undefined;
  initialArtifacts: Readonly<Record<string, unknown>>;
}

/** What an audit found, as lines for the leader and the author. Nothing is changed here. */
export async function routeArcAuditFindings({
  result,
  auditKind,
  ...chapter
}: AuditedChapter & { result: ArcAuditResult; auditKind: ArcAuditKind }): Promise<string[]> {
  const routed = (route: ArcAuditFinding["route"]) => result.findings.filter((finding) => finding.route === route);
  const deviations = routed("deviation");
  const gray = routed("gray");
  return [
    ...routed("defect").flatMap(({ category, verdict, entityLabel, explanation, quote, location, suggestedFix }) => [
      `  · [defect/${category}/${verdict}] ${entityLabel} — ${explanation}`,
      `    "${quote}"（${location}）；修复参考：${suggestedFix}`,
    ]),
    ...(deviations.length > 0 ? deviationLines(deviations, chapter.autoApplyFlag) : []),
    ...(gray.length > 0 ? await grayLines(gray, result, auditKind, chapter) : []),
  ];
}

function deviationLines(deviations: readonly ArcAuditFinding[], isRegistered: boolean): string[] {
  const count = deviations.length;
  // The flag only picks the wording. The registering itself belongs to the audit's run, which was
  // given the same flag, so the second text sends the reader to the decision records for the
  // outcome.
  if (!isRegistered) {
    return [
      `  · 建议登记的决策（deviation ${count} 条——正文走了另一条路且走得通，人审后登记 StoryDecision）：`,
      ...deviations.map(quotedLine),
    ];
  }
  return [
    `  · deviation ${count} 条——arc-audit 已被授权审内登记创作决策（story_decisions_update，source='arc-audit'）；登记是否落成以工作台决策记录为准（子 agent 工具调用失败不阻断本审）。`,
    ...deviations.map(
      ({ category, entityLabel, explanation, suggestedFix }) =>
        `    [deviation/${category}] ${entityLabel} — ${explanation}（修复参考：${suggestedFix}）`,
    ),
  ];
}

async function grayLines(
  gray: readonly ArcAuditFinding[],
  { arcRef, span, arcSummary }: ArcAuditResult,
  auditKind: ArcAuditKind,
  { summary, chapterBrief, ctx, initialArtifacts }: AuditedChapter,
): Promise<string[]> {
  // The chapter alone does not show what the arc was heading for, so the adjudicator gets this as
  // well. JSON.stringify leaves out a key that is undefined: an audit without `arcSummary` sends
  // no `arcSynopsis`.
  const arcContext = JSON.stringify({
    auditKind: AUDIT_LABELS[auditKind],
    arcRef,
    span,
    arcSynopsis: arcSummary?.synopsis,
    grayFindings: gray,
  });
  // Awaited before any gray line is built, because the opinion decides the heading.
  const opinion = await dispatchAdjudicator(summary, chapterBrief, ctx, initialArtifacts, arcContext);
  const told = opinion
    ? [
        `  · 灰区 ${gray.length} 条——弧语境裁决器初审：${opinion.analysis}`,
        `    倾向：${opinion.recommendation === "accept" ? "接受为真相" : "改稿"} —— ${opinion.recommendationReason || "（无理由）"}`,
      ]
    : [`  · 灰区 ${gray.length} 条——裁决器暂不可用（parse 失败/超时），请你直接裁决：`];
  // The findings are listed with or without an opinion, so the author can decide in both cases.
  return [...told, ...gray.map(quotedLine)];
}

function quotedLine({ route, category, entityLabel, explanation, quote, location }: ArcAuditFinding): string {
  return `    [${route}/${category}] ${entityLabel} — ${explanation}（"${quote}" @ ${location}）`;
}
