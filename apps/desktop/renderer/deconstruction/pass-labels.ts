/*
 * Turns the raw ids of passes, units, tiers and dimensions into translation keys. Most helpers
 * return keys or label objects and need no locale; deconPassText and deconUnitLabelText then
 * resolve these with the lookup they are given. A unit goes through deconUnitLabel, which may find
 * no name, and deconReportUnitLabel adds the fallback that always yields a label.
 */
import { DECON_CANON_DOMAINS, type DeconReportKind, type DeconTier } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";
import type { DeconSlice } from "../store/deconstruction/deconstruction-slice";

// What the steps, units and outputs of a job are called.

export type OutputTabId = DeconSlice["deconOutputTab"];

export const OUTPUT_TABS: readonly { id: OutputTabId; labelKey: string }[] = [
  { id: "reading", labelKey: "decon.output.tabReading" },
  { id: "chapters", labelKey: "decon.output.tabChapters" },
  { id: "scenes", labelKey: "decon.output.tabScenes" },
  { id: "style", labelKey: "decon.output.tabStyle" },
  { id: "canon", labelKey: "decon.output.tabCanon" },
  { id: "craft", labelKey: "decon.output.tabCraft" },
];

/** The reports that a tab lists; canon and findings are none. */
export const TAB_KINDS: Readonly<Partial<Record<OutputTabId, DeconReportKind>>> = {
  reading: "book_reading",
  chapters: "chapter_review",
  scenes: "scene_annotation",
  style: "style_report",
};

export const deconTierLabelKey = (tier: DeconTier) => `decon.tier.${tier}`;
export const deconStatusKey = (status: string) => `decon.status.${status}`;
export const deconDimensionLabelKey = (id: string) => `decon.dim.${id}`;
/** How closely a dimension reads. */
export const deconDimensionGranularityKey = (id: string) => `decon.dimGranularity.${id}`;

export interface DeconPassLabel {
  stemKey: string;
  suffixKeys: string[];
}

/**
 * A prefixed pass is split after its three characters: "p4:style" gives the stem "decon.pass.p4"
 * and the suffix "decon.dim.style". Other ids become a key as they are, without a check that a
 * text exists.
 */
export function deconPassLabel(pass: string): DeconPassLabel {
  if (pass.startsWith("p4:")) return { stemKey: "decon.pass.p4", suffixKeys: [deconDimensionLabelKey(pass.slice(3))] };
  if (pass.startsWith("p5:")) {
    return { stemKey: "decon.pass.p5", suffixKeys: [`decon.reportKind.${pass.slice(3)}`] };
  }
  return { stemKey: `decon.pass.${pass}`, suffixKeys: [] };
}

export function deconPassText(pass: string, t: Lookup): string {
  const { stemKey, suffixKeys } = deconPassLabel(pass);
  // The separator comes from the locale as well, and a pass without suffixes gets none.
  return [stemKey, ...suffixKeys].map((key) => t(key)).join(t("common.dot"));
}

/**
 * The field "literal" tells a finished name from a key. Fields beside the key are the values for
 * its placeholders, so their names must match those in the texts.
 */
export type DeconUnitLabel = { literal: string } | { key: string; index?: number } | { key: string; unit: string };

/** By the index of the chapter, from 0. */
export type ChapterLabels = Readonly<Record<string, string>>;

/** A chapter without a label shows its index as it is stored. */
export function deconChapterUnitLabel(chapterIndex: number, chapterLabels?: ChapterLabels): DeconUnitLabel {
  const label = chapterLabels?.[chapterIndex];
  // An empty label counts as missing: { 8: "" } gives the key with index 8.
  return label ? { literal: label } : { key: "decon.unit.materialChapter", index: chapterIndex };
}

/** Null for a unit that has no name. */
export function deconUnitLabel(unit: string, chapterLabels?: ChapterLabels): DeconUnitLabel | null {
  // A bare number has no prefix and is taken for a chapter, so "7" and "ch:7" mean the same.
  // Without a match the empty array leaves digits undefined.
  const [, kind = "ch", digits] = /^(?:(ch|arc|scene):)?(\d+)$/.exec(unit) ?? [];
  if (digits !== undefined) {
    const index = Number(digits);
    // Arcs and scenes are stored from 0 and shown from 1, so "scene:2" gets index 3. Chapters keep
    // their index.
    return kind === "ch"
      ? deconChapterUnitLabel(index, chapterLabels)
      : { key: `decon.unit.${kind}`, index: index + 1 };
  }
  if (DECON_CANON_DOMAINS.some((domain) => domain === unit)) return { key: `decon.canonDomain.${unit}` };
  return ["all", "arcs", "stats"].includes(unit) ? { key: `decon.unit.${unit}` } : null;
}

/**
 * A unit without a name, such as "dictionary:all", is handed to the text as a value and so appears
 * as it is stored.
 */
export const deconReportUnitLabel = (unit: string, chapterLabels?: ChapterLabels): DeconUnitLabel =>
  deconUnitLabel(unit, chapterLabels) ?? { key: "decon.unit.literal", unit };

export function deconUnitLabelText(label: DeconUnitLabel, t: Lookup): string {
  if ("literal" in label) return label.literal;
  // The key is taken out so that just the placeholder values remain, an empty object for a label
  // with neither index nor unit.
  const { key, ...values } = label;
  return t(key, values);
}
