import { isRecord } from "../text/record";
import { estimateTextTokens } from "../text/token-estimate";
import type { BriefPlotPoint, ChapterBrief } from "./chapter-brief";
import type { CompileReportSegment } from "./compile-report-record";

/** The parts of a brief whose cost in the prompt is told apart. Hints for recompiling never reach the writer. */
export const BRIEF_COMPILE_SEGMENT_NAMES = [
  "goal",
  "params",
  "info_control",
  "pacing",
  "forbidden",
  "emotion_target",
  "readiness",
  "plot_points",
  "plot_points_state",
  "promise_tasks",
  "open_decisions",
  "manipulation_directives",
  "character_progressions",
] as const;
export type BriefCompileSegmentName = (typeof BRIEF_COMPILE_SEGMENT_NAMES)[number];

/** The fields that each segment covers. The plot points are divided within each point instead. */
export const SEGMENT_FIELDS = {
  goal: ["goal", "ending"],
  params: ["pov", "tone"],
  info_control: ["readerKnows", "protagonistKnows", "mustHide", "hintOnly"],
  pacing: ["pacing", "opening", "nextHook"],
  forbidden: ["doNotWrite", "gap_whitelist"],
  emotion_target: ["emotionTarget"],
  readiness: ["readiness"],
  promise_tasks: ["promiseTasks"],
  open_decisions: ["openDecisions"],
  manipulation_directives: ["manipulationDirectives"],
  character_progressions: ["characterProgressions"],
} as const satisfies Record<
  Exclude<BriefCompileSegmentName, "plot_points" | "plot_points_state">,
  readonly (keyof ChapterBrief)[]
>;

/** The segments that the brief has, the plot points last. */
export function estimateBriefSegments(brief: ChapterBrief): CompileReportSegment[] {
  const segments: CompileReportSegment[] = [];
  const add = (name: string, content: unknown) =>
    segments.push({ name, token_estimate: estimateTextTokens(JSON.stringify(content)) });

  for (const [name, fields] of Object.entries<readonly (keyof ChapterBrief)[]>(SEGMENT_FIELDS)) {
    const values = fields.map((field) => brief[field]).filter((value) => value !== undefined);
    if (values.length > 0) add(name, values);
  }
  if (brief.plotPoints) add("plot_points", brief.plotPoints.map(withoutState));
  const states = brief.plotPoints?.map((point) => point.stateAtT);
  if (states?.some((state) => state !== undefined)) add("plot_points_state", states);
  return segments;
}

/** Keeps the first `cap` subjects of every scene's state. */
export function trimStateAtTSubjects(brief: ChapterBrief, cap: number): { brief: ChapterBrief; trimmed: boolean } {
  let trimmed = false;
  const plotPoints = brief.plotPoints?.map((point) => {
    const { stateAtT: state } = point;
    if (!isRecord(state) || !Array.isArray(state.subjects) || state.subjects.length <= cap) return point;
    trimmed = true;
    return { ...point, stateAtT: { ...state, subjects: state.subjects.slice(0, cap) } };
  });
  return trimmed ? { brief: { ...brief, plotPoints }, trimmed } : { brief, trimmed };
}

/** The brief without one of its compiled segments; undefined where there is nothing to take or it has to stay. */
export function moveOutSegment(brief: ChapterBrief, name: BriefCompileSegmentName): ChapterBrief | undefined {
  switch (name) {
    case "plot_points_state":
      return brief.plotPoints?.some((point) => point.stateAtT !== undefined)
        ? { ...brief, plotPoints: brief.plotPoints.map(withoutState) }
        : undefined;
    case "plot_points":
      return withoutField(brief, "plotPoints");
    case "promise_tasks":
    case "open_decisions":
    case "manipulation_directives":
    case "character_progressions":
      return withoutField(brief, SEGMENT_FIELDS[name][0]);
    default:
      return undefined;
  }
}

function withoutState({ stateAtT, ...point }: BriefPlotPoint): BriefPlotPoint {
  return point;
}

function withoutField(brief: ChapterBrief, field: keyof ChapterBrief): ChapterBrief | undefined {
  if (brief[field] === undefined) return undefined;
  const { [field]: movedOut, ...rest } = brief;
  return rest;
}
