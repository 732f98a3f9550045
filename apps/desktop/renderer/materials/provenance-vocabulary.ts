import { materialTierSchema } from "@tessary/shared-contracts";
import type { Lookup } from "../locales/translate";

/** The kinds of sources that are offered. A stored one may be any text. */
export const MATERIAL_MEDIUM_OPTIONS: readonly string[] = [
  "novel_text",
  "lecture",
  "interview",
  "criticism",
  "wiki",
  "other",
  "game_files",
  "community_data",
  "runtime_hook",
  "screen_capture",
  "video",
];

export const TIER_OPTIONS = materialTierSchema.options;

export function mediumLabel(medium: string, t: Lookup): string {
  const key = `materials.medium.${medium}`;
  const label = t(key);
  return label === key ? medium : label;
}
