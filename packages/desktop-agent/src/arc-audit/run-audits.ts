/*
 * Starts the audits that look beyond a settled chapter and words their outcome for the reply. The
 * ledger's beats are read once; then the volume closed by this chapter is audited, and after it
 * the arcs that have stood still, one by one. Both paths read the arc's own beats again, derive
 * its span, ask through `audit`, record the result and hand it to `routeArcAuditFindings`. The
 * recorded rows are also the memory that keeps a stalled arc from being audited again before it
 * moves.
 */
import {
  type ArcAuditResult,
  type ArcBeat,
  deriveArcSpan,
  detectArcStagnation,
  detectVolumeClosure,
  type StalledArc,
} from "@tessary/shared-contracts";
import { resolveEpisodeIndex } from "../chapter-chain/episode-order";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { readChapterLabels } from "../tools/chapter-labels";
import { dispatchArcAudit, recordArcAuditViaTool } from "./ask-auditor";
import {
  type ArcAuditKind,
  type AuditedArc,
  buildArcAuditContext,
  closureRequirement,
  readingOfLongArc,
  stagnationRequirement,
} from "./audit-requests";
import { fetchArcAuditRowsViaTool, fetchArcBeatsViaTool } from "./read-ledger";
import { type AuditedChapter, routeArcAuditFindings } from "./route-findings";

export interface SettledChapter extends AuditedChapter {
  summary: Pick<ChainRunSummary, "arcEmergenceBeats" | "draftText" | "escalateFindings">;
  episodeId: string;
  /** All three as they were stored, unchecked. */
  episodeOutlines: unknown;
  sceneGraph: unknown;
  outlinePhases: unknown;
}

/**
 * Looks beyond the chapter that was just settled: audits the volume that it closes, and every arc that has stood still for
 * long. Answers lines for the reply. Never throws, and never changes the chapter.
 */
export async function runArcAuditPostSettle(chapter: SettledChapter): Promise<string[]> {
  const beats = await fetchArcBeatsViaTool(chapter.ctx.projectPath);
  // Only an unreadable ledger ends here. An empty list goes on, because a closure is detected from
  // the chapter's own beats.
  if (!beats) return [];
  // The array is built from left to right, so the closed volume is audited and recorded before the
  // stalled arcs are looked at.
  return [...(await auditClosedVolume(chapter, beats)), ...(await auditStalledArcs(chapter, beats))];
}

async function auditClosedVolume(chapter: SettledChapter, beats: readonly ArcBeat[]): Promise<string[]> {
  const { summary, ctx, episodeId } = chapter;
  const closing = detectVolumeClosure(summary.arcEmergenceBeats ?? [], episodeId);
  if (!closing) return [];
  const { arcRef } = closing;
  // Asks for this arc alone. If that read fails, the beats of all arcs serve instead, which is why
  // the span is derived with `arcRef`.
  const ownBeats = (await fetchArcBeatsViaTool(ctx.projectPath, { arcRef })) ?? beats;
  const span = deriveArcSpan(ownBeats, arcRef);
  if (!span) {
    logger.warn({ arcRef, episodeId }, "write_chapter: a closed volume has no beats in the ledger → not audited");
    return [
      "",
      `弧审核：本章声明卷弧「${arcRef}」闭合，但全量节拍区间不可解析（读窗截断？）——关口大审未执行，请检查 arc_registry。`,
    ];
  }
  const arc: AuditedArc = { arcRef, arcKind: "volume", span };
  const result = await audit(chapter, "closure", arc, ownBeats, { requirement: closureRequirement() });
  if (!result) {
    return [
      "",
      `弧审核：卷弧「${arcRef}」闭合触发关口大审，但派发/解析失败——本次未审，下一卷闭合或手动重试（详见日志）。`,
    ];
  }
  // Recorded before the routing, which may wait for the adjudicator. A failure to record does not
  // hold the findings back; it only adds a warning to the line.
  const isRecorded = await recordArcAuditViaTool(ctx, "closure", result);
  return [
    "",
    closureLine(result, isRecorded),
    ...(await routeArcAuditFindings({ ...chapter, result, auditKind: "closure" })),
  ];
}

function closureLine(result: ArcAuditResult, isRecorded: boolean): string {
  const { arcRef, span, findings, arcSummary, degraded, degradationNote = "" } = result;
  // The names on the left follow the order of the routes on the right; change both together.
  // Findings with routes defect, gray, gray give 1, 0 and 2.
  const [defects, deviations, gray] = (["defect", "deviation", "gray"] as const).map(
    (route) => findings.filter((finding) => finding.route === route).length,
  );
  return [
    `弧审核：卷弧「${arcRef}」闭合关口大审完成——span ${spanText(span)}，findings ${findings.length}（defect ${defects}/deviation ${deviations}/gray ${gray}）`,
    arcSummary ? "，卷摘要已物化（含支线段 + 遗留钩子，供后续章导航）" : "",
    isRecorded ? "" : "——⚠ 快照落盘失败（findings 仍呈上）",
    degraded ? `；⚠ degraded：${degradationNote}` : "",
    "。",
  ].join("");
}

async function auditStalledArcs(chapter: SettledChapter, beats: readonly ArcBeat[]): Promise<string[]> {
  const currentIndex = resolveEpisodeIndex(chapter.episodeOutlines, chapter.episodeId);
  // Without the chapter's index there is no distance to measure, so no arc counts as stalled.
  const stalled = currentIndex === undefined ? [] : detectArcStagnation(beats, currentIndex);
  if (currentIndex === undefined || stalled.length === 0) return [];
  // If the rows cannot be read, none are known, and every stalled arc is audited, even one that
  // was audited before.
  const known = (await fetchArcAuditRowsViaTool(chapter.ctx.projectPath)) ?? [];
  const lines: string[] = [];
  for (const arc of stalled) {
    const { arcRef, lastBeatEpisodeIndex } = arc;
    // An audit covers the arc as long as no beat came after its span. With a row up to #5, a last
    // beat at 5 is known; a beat at 18 makes the arc due again.
    const isKnown = known.some(
      (row) => row.arcRef === arcRef && row.auditKind === "stagnation" && row.toEpisodeIndex >= lastBeatEpisodeIndex,
    );
    if (isKnown) logger.info({ arcRef, lastBeatEpisodeIndex }, "write_chapter: stalled arc was audited before");
    else lines.push("", ...(await auditStalledArc(chapter, arc, beats, currentIndex)));
  }
  return lines;
}

async function auditStalledArc(
  chapter: SettledChapter,
  stalled: StalledArc,
  beats: readonly ArcBeat[],
  currentIndex: number,
): Promise<string[]> {
  const { arcRef, arcKind, chaptersSinceLastBeat } = stalled;
  const ownBeats = (await fetchArcBeatsViaTool(chapter.ctx.projectPath, { arcRef })) ?? beats;
  // The span that came with the detection serves when none can be derived from the beats, so this
  // path needs no early return as a closed volume does.
  const span = deriveArcSpan(ownBeats, arcRef) ?? stalled.span;
  const result = await audit(chapter, "stagnation", { arcRef, arcKind, span }, ownBeats, {
    requirement: stagnationRequirement(stalled, currentIndex),
    chaptersSinceLastBeat,
  });
  // Leaves before anything is recorded. With no row in the ledger, the arc is due again after the
  // next chapter if it still stands still.
  if (!result) return [`弧审核：停滞弧「${arcRef}」专注审派发/解析失败——本次未审（详见日志）。`];
  // The answer is not looked at. If recording fails, the reply says nothing of it, and a later
  // chapter audits the arc again.
  await recordArcAuditViaTool(chapter.ctx, "stagnation", result);
  const degraded = result.degraded ? "，degraded" : "";
  return [
    `弧审核：停滞弧「${arcRef}」专注审完成（${chaptersSinceLastBeat} 章无节拍，span ${spanText(span)}，findings ${result.findings.length}${degraded}）：`,
    ...(await routeArcAuditFindings({ ...chapter, result, auditKind: "stagnation" })),
  ];
}

/**
 * The one way to the auditor for both kinds. It reads the chapter labels afresh and appends the
 * reading advice for a long arc to the requirement. `chaptersSinceLastBeat` stays undefined for a
 * closure.
 */
async function audit(
  { ctx, autoApplyFlag, episodeOutlines, sceneGraph, outlinePhases }: SettledChapter,
  auditKind: ArcAuditKind,
  arc: AuditedArc,
  beats: readonly ArcBeat[],
  { requirement, chaptersSinceLastBeat }: { requirement: string; chaptersSinceLastBeat?: number },
): Promise<ArcAuditResult | undefined> {
  const labels = await readChapterLabels(ctx.projectPath);
  const story = { episodeOutlines, sceneGraph: readSceneGraph(sceneGraph), outlinePhases };
  return dispatchArcAudit({
    ...arc,
    ctx,
    auditKind,
    autoApplyFlag,
    arcContext: buildArcAuditContext({ ...arc, ...story, chaptersSinceLastBeat }),
    requirement: requirement + readingOfLongArc(arc, beats, episodeOutlines, labels),
  });
}

function spanText({ fromEpisodeIndex, toEpisodeIndex }: AuditedArc["span"]): string {
  return `#${fromEpisodeIndex}-#${toEpisodeIndex}`;
}
