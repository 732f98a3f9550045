/*
 * Checks where currentPhaseIndex passes from one phase to the next.
 */
import { expect, it } from "vitest";
import { currentPhaseIndex } from "./current-phase";

// With [10, 10] the running sums are 10 and 20: chapter 11 is past the first and within the
// second, so the index is 1.
it.each([
  { planned: [], chapters: 3, current: -1 },
  { planned: [10, 10], chapters: 0, current: 0 },
  { planned: [10, 10], chapters: 10, current: 0 },
  { planned: [10, 10], chapters: 11, current: 1 },
  { planned: [10, 10], chapters: 90, current: 1 },
  { planned: [undefined, undefined], chapters: 1, current: 0 },
  { planned: [undefined, undefined], chapters: 2, current: 1 },
])("$chapters chapters of $planned planned ones stand in phase $current", ({ planned, chapters, current }) => {
  const phases = planned.map((estimated_chapters) => ({ estimated_chapters }));
  // sortOrder counts from 0, so 11 chapters end at 10.
  const written = Array.from({ length: chapters }, (_, sortOrder) => ({ sortOrder }));
  expect(currentPhaseIndex(phases, written)).toBe(current);
});
