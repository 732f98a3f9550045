import { expect, test } from "vitest";
import {
  type AnnotatedEvent,
  scanDeconTimelineInversions,
  selectTimelineEvents,
  type TimelineEvent,
} from "./story-time";

const span = { chapterIndex: 0, charStart: 0, charEnd: 1, paraStart: 0, paraEnd: 1 };
const eventAt = (at: number, kernel = false): TimelineEvent => ({
  ...{ eventId: `e${at}`, chapterIndex: at, what: "有事", span, kernel },
});

test.each([
  ["in order, twice at one moment", ["1", "3", "3"], [], []],
  ["one step back", ["1", "3", "2"], ["e2"], []],
  ["behind the latest moment, not the last one", ["5", "1", "2"], ["e1", "e2"], []],
  ["a memory", ["5", "1 flashback", "6"], [], ["e1"]],
  ["a look ahead, after which the story goes on", ["1", "90 flashforward", "2", "3"], [], []],
])("finds where the story's time goes back: %s", (_, told, unexplained, withDevice) => {
  const events = told.map((text, at): AnnotatedEvent => {
    const [timeOrder, device] = text.split(" ");
    return { ...eventAt(at), storyTimeLabel: "某日", timeOrder: Number(timeOrder), device: device as "flashback" };
  });
  const found = scanDeconTimelineInversions(events);
  const ids = (steps: readonly TimelineEvent[]) => steps.map(({ eventId }) => eventId);
  expect([ids(found.unexplained), ids(found.withDevice)]).toEqual([unexplained, withDevice]);
});

test("chooses the events that carry the plot before all others, and keeps their order", () => {
  const events = Array.from({ length: 250 }, (_, at) => eventAt(at, at >= 220));
  const chosen = selectTimelineEvents(events).map(({ eventId }) => eventId);
  expect(chosen).toEqual([...events.slice(0, 170), ...events.slice(220)].map(({ eventId }) => eventId));
});
