import type { AssetCardTier, AssetCardType } from "./card-records";

/** The types whose cards belong in every writing prompt unless the card says otherwise. */
export const DEFAULT_CORE_TYPES: ReadonlySet<string> = new Set<AssetCardType>(["character", "golden_finger", "rule"]);

/** Takes unchecked cards too, whose type or tier may be none that we know. */
export function resolveTier(card: { type?: unknown; tier?: unknown }): AssetCardTier {
  if (card.tier === "core" || card.tier === "micro") return card.tier;
  return typeof card.type === "string" && DEFAULT_CORE_TYPES.has(card.type) ? "core" : "micro";
}
