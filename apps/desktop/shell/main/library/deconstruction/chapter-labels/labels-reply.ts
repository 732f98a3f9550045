/*
 * Reads a model's labels for one segment and merges the segments of a chapter. Parsing is lenient:
 * a malformed item or field is dropped and counted, and the reply is refused only if it has none
 * of the expected fields. Merging works on labels already tied to the text and relies on the parts
 * coming in reading order.
 */
import {
  bracketSpan,
  type DeconChapterLabels,
  deconEmotionalBeatSchema,
  deconHookLabelTypeSchema,
  deconPlotPhaseSchema,
  deconTransitionLabelTypeSchema,
  isRecord,
  parseJson,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { citation, readCitedItems, writtenText } from "../pass-frame/cited-items";

/**
 * The keys are the field names of the reply and also feed the check for known fields, so a list
 * added here is recognised there as well.
 */
const itemSchemas = {
  hooks: z.object({ type: deconHookLabelTypeSchema, ...citation }),
  transitions: z.object({ type: deconTransitionLabelTypeSchema, ...citation }),
  emotionalBeats: z.object({ beat: deconEmotionalBeatSchema, ...citation }),
  highlightSpans: z.object(citation),
  expositionSpans: z.object(citation),
};
/**
 * An unusable signal costs just the signal, but a confidence outside 0 to 1 or a missing flag
 * loses the whole boundary.
 */
const arcBoundarySchema = z.object({
  isCandidate: z.boolean(),
  confidence: z.number().min(0).max(1),
  signal: writtenText.optional().catch(undefined),
});

const FIELDS = [...Object.keys(itemSchemas), "plotPhase", "arcBoundary"];

export type LabelsReply = NonNullable<ReturnType<typeof parseDeconLabelsSegmentResponse>>;

/** Undefined when the reply speaks of no label at all. */
export function parseDeconLabelsSegmentResponse(reply: string) {
  const answer = parseJson(bracketSpan(reply) ?? "");
  // Presence counts, not content: {"plotPhase":null} is a valid answer without labels, while
  // {"synopsis":"…"} is refused.
  if (!isRecord(answer) || !FIELDS.some((field) => Object.hasOwn(answer, field))) return undefined;

  const { lists, itemCount, ...dropped } = readCitedItems(answer, itemSchemas);
  let { droppedMalformed } = dropped;
  // An absent or null field is an ordinary answer and not counted. A value outside the schema,
  // such as 高潮 for the phase, becomes null and adds 1 to the malformed count.
  const readOne = <Value>(value: unknown, schema: z.ZodType<Value>): Value | null => {
    if (value === undefined || value === null) return null;
    const read = schema.safeParse(value);
    if (!read.success) droppedMalformed += 1;
    return read.data ?? null;
  };
  const plotPhase = readOne(answer.plotPhase, deconPlotPhaseSchema);
  const arcBoundary = readOne(answer.arcBoundary, arcBoundarySchema);
  return { output: { ...lists, plotPhase, arcBoundary }, droppedMalformed, itemCount };
}

/** The labels of a chapter from those of its segments, in their order. */
export function mergeDeconLabelsSegments(parts: readonly DeconChapterLabels[]): DeconChapterLabels {
  // Parts that are no candidate drop out before confidence is compared, so a denial at 0.7 cannot
  // beat a candidate at 0.5. The list is a new one, and sorting it leaves the parts as they were.
  const candidates = parts.flatMap(({ arcBoundary }) => (arcBoundary?.isCandidate ? [arcBoundary] : []));
  // Lists are joined as they come, without sorting or removing repeats. For the phase the last
  // part that names one wins: 积蓄, 释放, null gives 释放.
  return {
    hooks: parts.flatMap(({ hooks }) => hooks),
    transitions: parts.flatMap(({ transitions }) => transitions),
    emotionalBeats: parts.flatMap(({ emotionalBeats }) => emotionalBeats),
    plotPhase: parts.findLast(({ plotPhase }) => plotPhase !== null)?.plotPhase ?? null,
    highlightSpans: parts.flatMap(({ highlightSpans }) => highlightSpans),
    expositionSpans: parts.flatMap(({ expositionSpans }) => expositionSpans),
    // Sorting keeps the order of equals, so the earliest of the strongest comes first.
    arcBoundary: candidates.sort((a, b) => b.confidence - a.confidence)[0] ?? null,
  };
}
