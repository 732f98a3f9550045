import { type DeconChapterFacts, type DeconSpan, spreadEvenly } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";

const DECON_P2_TIMELINE_MAX_EVENTS = 200;

export interface TimelineEvent {
  /** Counts all events of the book, also those that are not chosen. */
  eventId: string;
  chapterIndex: number;
  what: string;
  span: DeconSpan;
  kernel: boolean;
}

/** When an event happens in the story, as the model sees it. */
export interface StoryTime {
  storyTimeLabel: string;
  /** Grows with the time in the story, not with the telling. */
  timeOrder: number;
  /** By which the author breaks the order on purpose. */
  device?: "flashback" | "flashforward" | undefined;
}

export type AnnotatedEvent = TimelineEvent & StoryTime;

/** An event that lies earlier in the story than what has been told before it. */
export type StepBack = AnnotatedEvent & { withinChapter: boolean };

export async function collectTimelineEvents(factsRows: readonly DeconChapterFacts[]): Promise<TimelineEvent[]> {
  const events: TimelineEvent[] = [];
  await mapInTurns(factsRows, ({ chapterIndex, facts }) => {
    for (const { what, span, kernel = false } of facts.events) {
      events.push({ eventId: `e${events.length}`, chapterIndex, what, span, kernel });
    }
  });
  return events;
}

/**
 * As many as fit into one question, or `count`: from the whole book, in its order, and those before all others without which
 * the plot would not hold.
 */
export function selectTimelineEvents(
  events: readonly TimelineEvent[],
  count = DECON_P2_TIMELINE_MAX_EVENTS,
): TimelineEvent[] {
  const kernels = spreadEvenly(
    events.filter(({ kernel }) => kernel),
    count,
  );
  const others = events.filter(({ kernel }) => !kernel);
  const chosen = new Set([...kernels, ...spreadEvenly(others, count - kernels.length)]);
  return events.filter((event) => chosen.has(event));
}

/** Expects the events in the order in which they are told. */
export function scanDeconTimelineInversions(events: readonly AnnotatedEvent[]): {
  withDevice: StepBack[];
  unexplained: StepBack[];
} {
  const withDevice: StepBack[] = [];
  const unexplained: StepBack[] = [];
  let latest = Number.NEGATIVE_INFINITY;
  for (const [at, event] of events.entries()) {
    const { timeOrder, device, chapterIndex } = event;
    if (timeOrder < latest) {
      const stepBack = { ...event, withinChapter: events[at - 1]?.chapterIndex === chapterIndex };
      (device ? withDevice : unexplained).push(stepBack);
    } else if (device !== "flashforward") {
      // After a look ahead the story goes on where it was: that is no step back.
      latest = timeOrder;
    }
  }
  return { withDevice, unexplained };
}
