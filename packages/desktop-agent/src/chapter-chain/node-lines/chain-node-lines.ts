import {
  type ChainFindingRow,
  type ChainNodeArtifactSummary,
  type ChapterBrief,
  listOf,
  recordOf,
  recordsIn,
} from "@tessary/shared-contracts";
import { recountDraftWordCount } from "../draft/edited-draft";
import { reviewDimensions } from "../review-findings";
import { REVISION_GUARD_KEY } from "../revision-guard";
import {
  CHAIN_ARTIFACT_BRIEF_CARD_CHAR_CAP,
  capped,
  fromArtifact,
  lineOf,
  MISSING_SUMMARY,
  numCount,
  type Projector,
  rowsCapped,
  strOf,
} from "./line-parts";

export const briefCompilerProjector = fromArtifact((brief) => {
  const { length } = JSON.stringify(brief);
  if (length > CHAIN_ARTIFACT_BRIEF_CARD_CHAR_CAP) return lineOf(`任务卡过大（${length} 字符）已省略展示`);
  // The node has checked it: a brief that does not fit the record is an error, which is told otherwise.
  return { kind: "brief-card", brief: brief as ChapterBrief };
});

export const briefReviewerProjector = fromArtifact((review) => {
  const rows = recordsIn(review.findings).map(({ dimension, severity, grounding, note }) => ({
    label: capped(dimension),
    severity: strOf(severity) || "soft",
    quote: capped(grounding),
    note: capped(note),
  }));
  return reviewSummary(review, rows);
});

export const revisionOptimizerProjector = fromArtifact((artifact) => {
  if (artifact.optimizer_failed === true) return lineOf("意图编译失败：", capped(artifact.message) || "原因不明");
  if (artifact.optimizerNoOp === true) return lineOf("没有要改的，直接写稿");
  const change = capped(recordOf(artifact.change)?.summary);
  if (change === "") return MISSING_SUMMARY;
  if (recordOf(recordOf(artifact.scope)?.anchor)) return lineOf("选区改稿意图：", change);
  return lineOf("整章改稿意图：", change, "（找不到引文，改整章）");
});

const SUSPENSIONS: Readonly<Record<string, string>> = {
  verify_exhausted: "资料没有查齐",
  research_contradiction: "任务卡和资料矛盾",
};

export const draftWriterProjector = fromArtifact((artifact, { stateKey }) => {
  if (stateKey === "research_brief") {
    const suspension = recordOf(artifact.suspended);
    if (!suspension) return MISSING_SUMMARY;
    return lineOf(
      `动笔前的核查没有通过：${SUSPENSIONS[strOf(suspension.kind)] ?? "原因不明"}（${numCount(suspension.rounds)} 轮）`,
    );
  }
  const passage = strOf(artifact.passageText);
  if (passage.trim() !== "") return lineOf(`段落级修订产出：${recountDraftWordCount(passage)} 字（待保义护栏放行）`);
  const counted = numCount(artifact.wordCount);
  const words = counted > 0 ? counted : recountDraftWordCount(strOf(artifact.text));
  const title = capped(artifact.title);
  return lineOf("整章交付", title && `《${title}》`, `：${words} 字`);
});

const GUARD_VERDICTS: Readonly<Record<string, string>> = {
  clean: "通过",
  "soft-violation": "稍离原意",
  "hard-violation": "偏离原意",
};

/** A passage that may pass is returned as the new draft, and the guard's record of it then lies in the run. */
export const revisionGuardProjector: Projector = ({ artifacts }, { stateKey, artifact }) => {
  const stored = stateKey === REVISION_GUARD_KEY ? undefined : artifacts[REVISION_GUARD_KEY];
  const record = recordOf(stored ?? artifact);
  const verdict = strOf(record?.verdict);
  if (!record || verdict === "") return MISSING_SUMMARY;
  if (record.skipped === true) return lineOf("保义护栏：整章写成，不必比对");
  const summary = capped(record.summary);
  return lineOf(
    `保义护栏：${GUARD_VERDICTS[verdict] ?? verdict}`,
    record.forceAccepted === true ? "（作者放行）" : "",
    ` · 发现 ${listOf(record.findings).length} 条`,
    summary && `——${summary}`,
  );
};

export const lintProjector = fromArtifact(({ summary, degraded, issues }) => {
  const counts = recordOf(summary);
  if (!counts) return MISSING_SUMMARY;
  if (degraded === true) return lineOf("去味扫描：这一章没有扫描");
  const [total, high, medium, low] = [counts.total, counts.high, counts.medium, counts.low].map(numCount);
  if (total === 0) return lineOf("去味扫描：0 命中");
  const [top] = recordsIn(issues);
  const first = top ? ` · 首项：${strOf(top.title)}` : "";
  return lineOf(`去味扫描：${total} 命中（高 ${high} / 中 ${medium} / 低 ${low}）`, capped(first));
});

export const multiReviewProjector = fromArtifact((review) => {
  const rows = reviewDimensions(review).flatMap(({ name, findings }) =>
    findings.map(({ subClass, severity, quote, explanation }) => ({
      label: [strOf(name), ...(strOf(subClass) ? [strOf(subClass)] : [])].join("/"),
      severity: strOf(severity) || "info",
      quote: capped(quote),
      note: capped(explanation),
    })),
  );
  return reviewSummary(review, rows);
});

function reviewSummary(
  { verdict, summary }: Record<string, unknown>,
  rows: readonly ChainFindingRow[],
): ChainNodeArtifactSummary {
  const said = capped(verdict);
  return { kind: "findings", ...(said && { verdict: said }), summary: capped(summary), ...rowsCapped(rows) };
}

export const completenessProjector = fromArtifact(({ findings, summary, degraded }) => {
  const rows = recordsIn(findings).map(({ entityLabel, entityId, verdict, quote, explanation }) => ({
    label: capped(entityLabel) || capped(entityId),
    severity: strOf(verdict),
    quote: capped(quote),
    note: capped(explanation),
  }));
  return reviewSummary({ verdict: degraded === true ? "degraded" : "", summary }, rows);
});

export const routeProjector = fromArtifact(({ decision, reason }) => {
  const decided = capped(decision);
  return decided ? { kind: "route-decision", decision: decided, reason: capped(reason) } : MISSING_SUMMARY;
});
