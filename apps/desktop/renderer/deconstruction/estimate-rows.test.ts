/*
 * Checks the rows of the estimate and the keys of their notes against the real dimension ids and
 * the Chinese texts.
 */
import { DECON_DIMENSION_IDS } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { translate } from "../locales/translate";
import { deconEstimateNoteKey, deconEstimateRows } from "./estimate-rows";

it("lists what is inherited for nothing, in the order of the passes", () => {
  // Written in reverse, so that the expected order can come from the sort alone. p1a and p1b are
  // missing here and inherited below, so they must appear with 0 tokens; p1c has a cost and is not
  // inherited.
  const byPass = { "p5:book_reading": 5, "p4:style": 4, p2: 3, p1c: 2 };
  expect(deconEstimateRows({ byPass }, { p1a: true, p1b: true, p1c: false })).toEqual([
    { pass: "p1a", tokens: 0, inherited: true },
    { pass: "p1b", tokens: 0, inherited: true },
    { pass: "p1c", tokens: 2, inherited: false },
    { pass: "p2", tokens: 3, inherited: false },
    { pass: "p4:style", tokens: 4, inherited: false },
    { pass: "p5:book_reading", tokens: 5, inherited: false },
  ]);
});

it("explains every pass that costs something", () => {
  const dimensions = DECON_DIMENSION_IDS.map((id) => `p4:${id}`);
  const reports = ["p5:book_reading", "p5:chapter_review", "p5:scene_annotation"];
  // A text equal to its own key counts as missing.
  for (const pass of ["p1a", "p1b", "p1c", "p2", "p3a", ...dimensions, ...reports, "p6"]) {
    const key = deconEstimateNoteKey(pass);
    expect(translate("zh-CN", key)).not.toBe(key);
  }
});
