/*
 * Checks how many places of a thirty-line draft count as edited, by applying one change to a copy
 * and comparing the two texts.
 */
import { expect, it } from "vitest";
import { countEditRegions } from "./edit-regions";

/**
 * Both ends are included and every line is different, so a line can match only itself.
 */
const lines = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => `第 ${from + at} 行`);
const draft = lines(1, 30);
const edited = (change: (text: string[]) => void) => {
  const text = [...draft];
  change(text);
  return text.join("\n");
};
const insert = (count: number) => (text: string[]) => {
  // Changed before the new lines go in front, so the index is still that of the draft. With nine
  // new lines the texts fall back into step and this is a second place; with ten they do not, and
  // everything merges into one.
  text[20] = "改";
  text.unshift(...Array.from({ length: count }, (_, at) => `新 ${at}`));
};

it.each([
  ["nothing", () => undefined, 0],
  ["one line", (text: string[]) => text.splice(3, 1, "改"), 1],
  ["two lines that follow each other", (text: string[]) => text.splice(3, 2, "改", "也改"), 1],
  ["two lines with one between", (text: string[]) => text.splice(3, 3, "改", draft[4] ?? "", "也改"), 2],
  ["a line that is new", (text: string[]) => text.splice(3, 0, "新"), 1],
  ["a line that is gone", (text: string[]) => text.splice(3, 1), 1],
  ["a line at the end", (text: string[]) => text.push(""), 1],
  ["two lines that changed places", (text: string[]) => text.splice(3, 2, draft[4] ?? "", draft[3] ?? ""), 2],
  ["nine new lines and a changed one", insert(9), 2],
  ["more new lines than it looks ahead", insert(10), 1],
])("counts %s", (_what, change, regions) => {
  expect(countEditRegions(draft.join("\n"), edited(change))).toBe(regions);
});
