/*
 * Feeds one mixed list of patches to detectAxisPerspectiveGaps and compares the whole result, so
 * that a gap reported wrongly fails the test as surely as one left out or out of order.
 */
import type { WorldPatch } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { detectAxisPerspectiveGaps } from "./perspective-gaps";

const patch = (axis: WorldPatch["axis"], path: string, value: WorldPatch["value"], more: Partial<WorldPatch> = {}) =>
  ({ subjectId: "a", path, op: "replace", value, axis, source: "derived", storyTime: 1, ...more }) as WorldPatch;
const poisoned = { objective: "被毒死", reader_perceived: "病死" };

it("finds what the reader was shown otherwise than it is", () => {
  const gap = { axis: "cognitive", subjectId: "a", divergences: ["objective_vs_reader"] };
  // Five facts yield nothing: equal objects whose keys stand in another order, a value without
  // `objective`, a list, an old gap overwritten at story time 2, and the emotional axis, which
  // LAYERED_AXES does not hold.
  const found = detectAxisPerspectiveGaps([
    patch("relational", "/relations/b", { with: "subject://b", ...poisoned }, { subjectId: "b" }),
    patch("cognitive", "/knows/死因", poisoned),
    patch("cognitive", "/knows/a~1b~0c", poisoned),
    patch("cognitive", "/knows/同样", { objective: { x: 1, y: 2 }, reader_perceived: { y: 2, x: 1 } }),
    patch("cognitive", "/knows/无真相", { reader_perceived: "病死" }),
    patch("cognitive", "/knows/列表", [poisoned]),
    patch("cognitive", "/knows/旧案", poisoned),
    patch("cognitive", "/knows/旧案", "读者已经知道", { storyTime: 2 }),
    patch("emotional", "/mood", poisoned),
  ]);
  // LAYERED_AXES puts cognitive before relational, so the patch given first comes out last.
  expect(found).toEqual([
    { ...gap, factPath: "/knows/死因", objective: "被毒死", readerPerceived: "病死" },
    { ...gap, factPath: "/knows/a~1b~0c", objective: "被毒死", readerPerceived: "病死" },
    {
      ...gap,
      axis: "relational",
      subjectId: "b",
      factPath: "/relations/b",
      objective: "被毒死",
      readerPerceived: "病死",
    },
  ]);
});
