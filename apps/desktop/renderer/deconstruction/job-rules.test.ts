/*
 * Checks the pure rules behind a job: which banner it shows, which materials it can take, which
 * dimensions fit a tier and how a typed budget is read. The functions keep no state, so a case is
 * plain input with its expected result.
 */
import { DECON_CRAFT_DIMENSION_IDS, type DeconTier, type MaterialSummary } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import {
  deconBannerKind,
  deconDimensionSelectionIsValid,
  deconEligibleMaterials,
  parseDeconBudgetInput,
} from "./job-rules";

it("speaks of a gate only while the job is paused and a review is open", () => {
  // The pending review stands behind an approved one, so the search has to go past decided rows.
  const reviews = [{ status: "approved" }, { status: "pending" }] as const;
  expect(deconBannerKind({ status: "paused" }, reviews)).toBe("gate-paused");
  expect(deconBannerKind({ status: "capped" }, reviews)).toBe("capped");
  expect(deconBannerKind({ status: "paused" }, [{ status: "off" }])).toBe("paused");
});

it("offers every material that has chapters, however they were found", () => {
  const material = (materialId: string, more: Partial<MaterialSummary>) =>
    ({ materialId, status: "ready", chapterCount: 40, chapterConfidence: "manual", ...more }) as MaterialSummary;
  const { eligible, excluded } = deconEligibleMaterials([
    material("guessed", { chapterConfidence: "low" }),
    material("good", {}),
    material("empty", { chapterCount: 0 }),
    material("waiting", { status: "pending" }),
  ]);
  expect(eligible.map(({ materialId }) => materialId)).toEqual(["guessed", "good"]);
  expect(excluded.map(({ materialId }) => materialId)).toEqual(["empty", "waiting"]);
});

/**
 * Widened to plain strings, so that the rows below can mix these ids with "style" and with unknown
 * ones.
 */
const crafts: readonly string[] = DECON_CRAFT_DIMENSION_IDS;
// "style" is not counted: in "fine" it may join three crafts, and in "deep" it cannot replace a
// missing one. The last row has a count of two, within the range of one to three, so it fails for
// its unknown id alone.
it.each<[DeconTier, string[], boolean]>([
  ["coarse", [], true],
  ["coarse", ["style"], true],
  ["coarse", ["huoke"], false],
  ["fine", ["style"], false],
  ["fine", ["style", ...crafts.slice(0, 3)], true],
  ["fine", crafts.slice(0, 4), false],
  ["deep", [...crafts], true],
  ["deep", ["style", ...crafts.slice(1)], false],
  ["fine", ["huoke", "unheard-of"], false],
])("%s with %j: %s", (tier, selected, isValid) => expect(deconDimensionSelectionIsValid(tier, selected)).toBe(isValid));

// "Infinity" is a number to JavaScript, so it is refused as "invalid" and not as "nan".
it.each([
  ["", { ok: true, budget: null }],
  ["   ", { ok: true, budget: null }],
  [" 2e5 ", { ok: true, budget: 200_000 }],
  ["1500.7", { ok: true, budget: 1500.7 }],
  ["0", { ok: false, reason: "invalid" }],
  ["-5", { ok: false, reason: "invalid" }],
  ["Infinity", { ok: false, reason: "invalid" }],
  ["30万", { ok: false, reason: "nan" }],
  ["1e", { ok: false, reason: "nan" }],
])("reads the budget %j", (typed, parsed) => expect(parseDeconBudgetInput(typed)).toEqual(parsed));
