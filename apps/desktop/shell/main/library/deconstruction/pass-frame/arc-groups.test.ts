/*
 * Checks how parts are grouped by size, and how characters are counted per chapter.
 */
import { expect, test } from "vitest";
import { splitDeconArcGroups } from "./arc-groups";
import { chapterCharCounts } from "./chapter-char-counts";

// In the third case the total of 104 asks for three groups of about 35: 100 fills the first, and
// the second closes at position 3 to leave a part for the last.
test.each([
  { sizes: [], limit: 50, groups: [] },
  { sizes: [20, 30], limit: 50, groups: [[0, 1]] },
  { sizes: [100, 1, 1, 1, 1], limit: 50, groups: [[0], [1, 2], [3, 4]] },
  { sizes: [1, 1, 1, 1, 100], limit: 50, groups: [[0, 1], [2], [3, 4]] },
  { sizes: [290, 5, 5], limit: 150, groups: [[0], [1, 2]] },
])("cuts parts of the sizes $sizes into $groups", ({ sizes, limit, groups }) => {
  expect(splitDeconArcGroups(sizes, limit)).toEqual(groups);
});

test("counts of each chapter what lies in its paragraphs, also of one on the edge of two", () => {
  const blocks = [
    { start: 0, end: 10, lineCount: 1 },
    { start: 12, end: 20, lineCount: 1 },
  ];
  const chapters = [
    { charStart: 2, charEnd: 15 },
    { charStart: 15, charEnd: 30 },
    { charStart: 30, charEnd: 40 },
  ];
  // The gap from 10 to 12 counts for no chapter.
  expect(chapterCharCounts(blocks, chapters)).toEqual([8 + 3, 5, 0]);
});
