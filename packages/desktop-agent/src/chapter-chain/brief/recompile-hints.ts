/*
 * Picks from a plan review of unknown shape the findings worth handing to a chapter brief. A
 * verdict other than "revise" gives none, and otherwise the hard findings with all three texts
 * filled are taken in their order.
 */
import { type ChapterBrief, isFilledText, recordOf, recordsIn } from "@tessary/shared-contracts";

export const RECOMPILE_HINTS_CAP = 8;

type RecompileHint = NonNullable<ChapterBrief["recompileHints"]>[number];

/** The faults for which the last review sent the plan back. */
export function collectRecompileHints(planReview: unknown): RecompileHint[] {
  const { verdict, findings } = recordOf(planReview) ?? {};
  if (verdict !== "revise") return [];
  // The cut comes after the filter, so soft or incomplete findings take up no place under the cap.
  return recordsIn(findings).flatMap(readHint).slice(0, RECOMPILE_HINTS_CAP);
}

function readHint({ severity, dimension, grounding, note }: Record<string, unknown>): RecompileHint[] {
  const isHint = severity === "hard" && isFilledText(dimension) && isFilledText(grounding) && isFilledText(note);
  return isHint ? [{ dimension, grounding, note }] : [];
}
