/*
 * Builds one timeline entry for a book in two rounds with the model. The selected events are first
 * given story times; those that got one are scanned for steps back, and steps carrying a narrative
 * device go to a judge. Steps the judge does not accept join the unexplained ones as conflicts,
 * and the numbers on both sides decide the consistency verdict. A round without a usable answer
 * throws, so an entry is not assembled from half the work.
 */
import type { DeconTimelineConsistency } from "@tessary/shared-contracts";
import type { Book } from "../pass-frame/open-pass";
import type { DeconUnit } from "../pass-frame/run-unit";
import { type BuildDomain, callDeconP2LlmParsed, countIn, DECON_P2_MAX_ANCHORS_PER_ENTRY } from "./canon-domain";
import {
  type AnnotatedEvent,
  collectTimelineEvents,
  type StepBack,
  type StoryTime,
  scanDeconTimelineInversions,
  selectTimelineEvents,
  type TimelineEvent,
} from "./story-time";
import {
  buildDeconTimelineReviewUserPrompt,
  buildDeconTimelineUserPrompt,
  DECON_P2_TIMELINE_REVIEW_SYSTEM_PROMPT,
  DECON_P2_TIMELINE_SYSTEM_PROMPT,
  parseDeconTimelineAnnotationResponse,
  parseDeconTimelineReviewResponse,
  REJECTED_REVIEW,
  REJECTED_TIMELINE,
} from "./timeline-prompts";

const DECON_P2_TIMELINE_MAX_TOKENS = 8192;
const DECON_P2_TIMELINE_REVIEW_MAX_TOKENS = 2048;

/** When everything happens in the story, and whether the author keeps to it. A single entry. */
export const assembleTimelineDomain: BuildDomain = async ({ unit, audit }, { book, facts }) => {
  const events = selectTimelineEvents(await collectTimelineEvents(facts));
  // Without events there is no entry, and the model is not asked.
  if (events.length === 0) return [];
  const annotations = await annotate(unit, events, book);
  // Events the annotator left out have no order number to compare, so they are kept from the scan.
  // They return in the payload below, marked as unannotated.
  const annotated = events.flatMap((event): AnnotatedEvent[] => {
    const annotation = annotations.get(event.eventId);
    return annotation ? [{ ...event, ...annotation }] : [];
  });
  // With 10 events sent and 8 answered this is 2: the gap is counted and logged, and the entry is
  // still built.
  const unannotatedCount = events.length - annotated.length;
  if (unannotatedCount > 0) {
    countIn(audit, "timelineUnannotated", unannotatedCount);
    const warning = "decon p2: timeline events not answered by annotator - kept in payload with unannotated marker";
    unit.pass.deps.log.warn({ jobId: unit.pass.jobId, unannotatedCount }, warning);
  }

  const { withDevice, unexplained } = scanDeconTimelineInversions(annotated);
  // With no step to judge the second question is saved, and the empty map accepts nothing.
  const verdicts = withDevice.length > 0 ? await review(unit, withDevice, book) : new Map<string, boolean>();
  // Comparing with true makes an event the judge left out count as a conflict, as the review
  // prompt announces.
  const isAccepted = ({ eventId }: StepBack) => verdicts.get(eventId) === true;
  const accepted = withDevice.filter(isAccepted);
  // Unexplained steps become conflicts without being put to the judge.
  const conflicts = [...unexplained, ...withDevice.filter((stepBack) => !isAccepted(stepBack))];
  // Accepted steps come first and conflicts after them, so the list as a whole is not in reading
  // order.
  const anomalies = [
    ...accepted.map((stepBack) => anomalyOf(stepBack, true)),
    ...conflicts.map((stepBack) => anomalyOf(stepBack, false)),
  ];
  // The events here carry neither ids nor order numbers; the anomalies keep the event id. The two
  // optional fields are left out altogether when there is nothing to report.
  const payload = {
    evidence: "inferred" as const,
    consistency: consistencyOf(accepted.length, conflicts.length),
    events: events.map(({ eventId, chapterIndex, what }) => {
      const annotation = annotations.get(eventId);
      return annotation
        ? { chapterIndex, what, storyTimeLabel: annotation.storyTimeLabel }
        : { chapterIndex, what, unannotated: true };
    }),
    ...(unannotatedCount > 0 && { unannotatedCount }),
    ...(anomalies.length > 0 && { conflictNote: conflictNoteOf(accepted, conflicts, book) }),
    anomalies,
  };
  // Selects a second time, now down to the anchor limit, from events already chosen. The payload
  // still lists the full first selection, so an event can appear there without an anchor.
  const anchors = selectTimelineEvents(events, DECON_P2_MAX_ANCHORS_PER_ENTRY).map(({ span }) => span);
  return [{ name: "主线时间线", payload, anchors }];
};

async function annotate(
  unit: DeconUnit,
  events: readonly TimelineEvent[],
  { shortLabel }: Pick<Book, "shortLabel">,
): Promise<Map<string, StoryTime>> {
  // The parser checks the reply against these ids, which are exactly the ones listed in the
  // question.
  const ids = new Set(events.map(({ eventId }) => eventId));
  const answer = await callDeconP2LlmParsed(unit, {
    slot: "extraction",
    system: DECON_P2_TIMELINE_SYSTEM_PROMPT,
    user: buildDeconTimelineUserPrompt(events, shortLabel),
    maxTokens: DECON_P2_TIMELINE_MAX_TOKENS,
    parse: (reply) => parseDeconTimelineAnnotationResponse(reply, ids),
    correction: REJECTED_TIMELINE,
  });
  // Callers therefore get a map or an exception, and need no case for a failed round.
  if (!answer.ok) throw unit.endOn(answer);
  return answer.reply;
}

/** Which steps back the author meant. */
async function review(
  unit: DeconUnit,
  stepsBack: readonly StepBack[],
  { shortLabel }: Pick<Book, "shortLabel">,
): Promise<Map<string, boolean>> {
  const ids = new Set(stepsBack.map(({ eventId }) => eventId));
  const answer = await callDeconP2LlmParsed(unit, {
    slot: "review-judge",
    system: DECON_P2_TIMELINE_REVIEW_SYSTEM_PROMPT,
    user: buildDeconTimelineReviewUserPrompt(stepsBack, shortLabel),
    maxTokens: DECON_P2_TIMELINE_REVIEW_MAX_TOKENS,
    parse: (reply) => parseDeconTimelineReviewResponse(reply, ids),
    correction: REJECTED_REVIEW,
  });
  if (!answer.ok) throw unit.endOn(answer);
  return answer.reply;
}

/**
 * A single conflict outweighs accepted steps: 3 accepted and 1 conflict give "conflict", 3 and 0
 * give "intentional_loose", 0 and 0 give "exact". Unannotated events do not enter into it, so
 * "exact" speaks for the annotated ones.
 */
function consistencyOf(accepted: number, conflicts: number): DeconTimelineConsistency {
  if (conflicts > 0) return "conflict";
  return accepted > 0 ? "intentional_loose" : "exact";
}

/**
 * The device key is absent, not undefined, for a step without a device.
 */
const anomalyOf = ({ eventId, chapterIndex, withinChapter, device }: StepBack, intentional: boolean) => ({
  eventId,
  chapterIndex,
  withinChapter,
  ...(device && { device }),
  intentional,
});

function conflictNoteOf(
  accepted: readonly StepBack[],
  conflicts: readonly StepBack[],
  { shortLabel }: Pick<Book, "shortLabel">,
): string {
  // An empty list joins to an empty string, which the fallback turns into 无, so both halves of the
  // note read as sentences even when one count is 0. A step inside a single chapter has 内 after
  // its label.
  const listOf = (stepsBack: readonly StepBack[]): string =>
    stepsBack
      .map(
        ({ what, chapterIndex, withinChapter }) =>
          `「${what}」（${shortLabel(chapterIndex)}${withinChapter ? "内" : ""}）`,
      )
      .join("、") || "无";
  return `有意打乱时间 ${accepted.length} 处：${listOf(accepted)}。前后矛盾 ${conflicts.length} 处：${listOf(conflicts)}。`;
}
