/*
 * Checks how times and counts are written, and how long an entry lasts.
 */
import { expect, it } from "vitest";
import type { ChainTimelineEntry } from "../../agent-panel/records";
import { entryDurationMs, formatCharCount, formatElapsed, formatNodeDuration } from "./run-times";

// A time below zero is written as zero, part seconds are cut off, and hours run on past 24, as
// there are no days.
it.each([
  [-5, "0:00", "0s"],
  [59_999, "0:59", "59s"],
  [61_000, "1:01", "1m01s"],
  [120_000, "2:00", "2m"],
  [3_661_000, "1:01:01", "1h01m"],
  [90_000_000, "25:00:00", "25h00m"],
])("writes %i ms as %s and %s", (ms, elapsed, duration) => {
  expect([formatElapsed(ms), formatNodeDuration(ms)]).toEqual([elapsed, duration]);
});

it("shortens large counts, and rounds up in the middle", () => {
  expect([999, 1000, 1250, 12_345].map(formatCharCount)).toEqual(["999", "1.0K", "1.3K", "12.3K"]);
});

it("lets an entry last until the next one begins", () => {
  const entries = [{ at: 100 }, { at: 400 }] as ChainTimelineEntry[];
  // The last entry begins at 400, after the end given as 350, so -50 becomes 0; index 2 has no
  // entry and gives 0 too.
  const durations = [0, 1, 2].map((index) => entryDurationMs(entries, index, 350));
  expect(durations).toEqual([300, 0, 0]);
});
