/*
 * Checks that words selected in an editor lead back to their Markdown source, with emphasis marks
 * kept whole.
 */
import { expect, test } from "vitest";
import { findShownPassage } from "./shown-passage";

const TEXT = "船靠了岸。\n\n他说：“*慢*一点。”\n船靠了岸。\n\n**第三段**很重要。";

test.each([
  ["a sentence with emphasis", "他说：“慢一点。”", 0, "他说：“*慢*一点。”"],
  ["lines that the editor shows as paragraphs", "一点。”\n\n船靠了岸。", 0, "一点。”\n船靠了岸。"],
  ["words that begin emphasised", "第三段很重要", 0, "**第三段**很重要"],
  ["half of the emphasised words", "三段很重要", 0, "**第三段**很重要"],
  ["words that end emphasised", "船靠了岸。\n\n第三", 30, "船靠了岸。\n\n**第三段**"],
])("finds %s", (_, shown, near, words) => {
  // The fallback yields an empty string, so a passage that is not found fails against the expected
  // words.
  const { from, to } = findShownPassage(TEXT, shown, near) ?? { from: 0, to: 0 };
  expect(TEXT.slice(from, to)).toBe(words);
});

test("finds the nearest of several places, and nothing that is merely similar", () => {
  // The sentence stands at 0 and 19, and 19 is nearer to 20. `**` is stripped to nothing, which
  // matches nowhere.
  expect(findShownPassage(TEXT, "船靠了岸。", 20)).toEqual({ from: 19, to: 24 });
  expect(findShownPassage(TEXT, "船靠岸。", 0)).toBeUndefined();
  expect(findShownPassage(TEXT, "**", 0)).toBeUndefined();
});
