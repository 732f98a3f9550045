/*
 * Turns a unit into display text through the labels of the passes.
 */
import type { Lookup } from "../../locales/translate";
import { type ChapterLabels, deconUnitLabel, deconUnitLabelText } from "../pass-labels";

/** What a pass works on. */
export function unitText(unit: string, chapterLabels: ChapterLabels, t: Lookup): string {
  // A unit without a label appears unchanged.
  const label = deconUnitLabel(unit, chapterLabels);
  return label ? deconUnitLabelText(label, t) : unit;
}
