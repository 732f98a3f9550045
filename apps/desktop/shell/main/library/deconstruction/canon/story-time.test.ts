/*
 * Tests the two steps that need no model: finding where the story's time goes back, and choosing
 * events for the timeline.
 */
import { expect, test } from "vitest";
import {
  type AnnotatedEvent,
  scanDeconTimelineInversions,
  selectTimelineEvents,
  type TimelineEvent,
} from "./story-time";

const span = { chapterIndex: 0, charStart: 0, charEnd: 1, paraStart: 0, paraEnd: 1 };
const eventAt = (at: number, kernel = false): TimelineEvent => ({
  eventId: `e${at}`,
  chapterIndex: at,
  what: "有事",
  span,
  kernel,
});

// Each event is written as its place in time and, if it has one, its device. After 5, both 1 and 2
// are steps back, though 2 follows 1; the 90 of a look ahead does not count as the latest moment.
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

test("chooses events from the whole book, and before all others those that carry the plot", () => {
  const chosenOf = (isKernel: (at: number) => boolean, count: number) =>
    selectTimelineEvents(
      Array.from({ length: 10 }, (_, at) => eventAt(at, isKernel(at))),
      count,
    ).map(({ chapterIndex }) => chapterIndex);
  // The two kernels are set, and the three places left are spread over the eight others: 0, 6 and
  // 9.
  expect(chosenOf((at) => at === 4 || at === 5, 5)).toEqual([0, 4, 5, 6, 9]);
  // Nine kernels for three places: they are spread themselves, and event 0 gets none.
  expect(chosenOf((at) => at > 0, 3)).toEqual([1, 5, 9]);
});
