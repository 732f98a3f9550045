import {
  type BriefCompileSegmentName,
  estimateBriefSegments,
  moveOutSegment,
  trimStateAtTSubjects,
} from "./brief-segments";
import type { ChapterBrief } from "./chapter-brief";
import type { CompileReport, CompileReportDegraded, CompileReportSegment } from "./compile-report-record";

/** In tokens of the whole prompt. */
export interface CompileThresholds {
  /** From here on the states of the scenes are shortened. */
  warn: number;
  /** From here on whole segments are moved out. */
  move: number;
  /** Beyond this the chapter is too large to be written in one go. */
  hard: number;
}

export const DEFAULT_COMPILE_THRESHOLDS: CompileThresholds = { warn: 64_000, move: 96_000, hard: 128_000 };

/** Normal, shortened, or with segments moved out. */
export type CompileTier = "L0" | "L1" | "L2";

export const COMPILE_L1_SNAPSHOT_SUBJECT_CAP = 6;

/** The writer can look up all of these; what the chapter is for always stays in the prompt. */
export const COMPILE_L2_MOVE_ORDER = [
  "plot_points_state",
  "promise_tasks",
  "character_progressions",
  "open_decisions",
  "manipulation_directives",
  "plot_points",
] as const satisfies BriefCompileSegmentName[];

export interface CompiledBrief {
  /** The brief as the writer gets it. */
  brief: ChapterBrief;
  tier: CompileTier;
  report: CompileReport;
}

interface DegradedBrief {
  brief: ChapterBrief;
  degraded: CompileReportDegraded[];
}

/** Makes the brief fit beside the settings and the story plan, whose segments it is given, and tells what that took. */
export function buildCompileReport(
  brief: ChapterBrief,
  fixedSegments: readonly CompileReportSegment[],
  thresholds: CompileThresholds = DEFAULT_COMPILE_THRESHOLDS,
): CompiledBrief {
  const briefSegments = estimateBriefSegments(brief);
  const fullTotal = totalTokens(fixedSegments) + totalTokens(briefSegments);
  const tier = judgeCompileTier(fullTotal, thresholds);
  if (tier === "L0") return { brief, tier, report: reportOf([...fixedSegments, ...briefSegments]) };

  const { brief: compiled, degraded } =
    tier === "L1" ? withShorterStates(brief) : withSegmentsMovedOut(brief, briefSegments, fullTotal, thresholds.move);
  const report = reportOf([...fixedSegments, ...estimateBriefSegments(compiled)]);
  report.overloaded = tier === "L2" && report.total > thresholds.hard;
  if (degraded.length > 0) report.degraded = degraded;
  return { brief: compiled, tier, report };
}

export function judgeCompileTier(total: number, th: CompileThresholds = DEFAULT_COMPILE_THRESHOLDS): CompileTier {
  if (total >= th.move) return "L2";
  return total >= th.warn ? "L1" : "L0";
}

function withShorterStates(brief: ChapterBrief): DegradedBrief {
  const shortened = trimStateAtTSubjects(brief, COMPILE_L1_SNAPSHOT_SUBJECT_CAP);
  const action = `L1 压缩：各场状态快照主体数收窄至 ${COMPILE_L1_SNAPSHOT_SUBJECT_CAP}（机械缩档）`;
  return { brief: shortened.brief, degraded: shortened.trimmed ? [{ segment: "plot_points_state", action }] : [] };
}

/** Moves out one segment after another until the total falls below `target`. */
function withSegmentsMovedOut(
  brief: ChapterBrief,
  segments: readonly CompileReportSegment[],
  fullTotal: number,
  target: number,
): DegradedBrief {
  const estimates = new Map(segments.map((segment) => [segment.name, segment.token_estimate]));
  const degraded: CompileReportDegraded[] = [];
  let remaining = brief;
  let total = fullTotal;
  for (const segment of COMPILE_L2_MOVE_ORDER) {
    if (total < target) break;
    const lighter = moveOutSegment(remaining, segment);
    if (!lighter) continue;
    remaining = lighter;
    total -= estimates.get(segment) ?? 0;
    degraded.push({ segment, action: `L2 移出热层（${segment}），替换为可查指针——想查用 query_story` });
  }
  return { brief: remaining, degraded };
}

/** A report always names a segment, even when there was nothing to compile. */
function reportOf(segments: CompileReportSegment[]): CompileReport {
  return {
    segments: segments.length > 0 ? segments : [{ name: "brief", token_estimate: 0 }],
    total: totalTokens(segments),
    overloaded: false,
  };
}

function totalTokens(segments: readonly CompileReportSegment[]): number {
  return segments.reduce((total, segment) => total + segment.token_estimate, 0);
}
