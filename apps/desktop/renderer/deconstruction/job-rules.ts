import {
  DECON_CRAFT_DIMENSION_IDS,
  DECON_DIMENSION_IDS,
  DECON_DIMENSIONS,
  type DeconJob,
  type DeconJobStatus,
  type DeconReviewRow,
  type DeconTier,
  type MaterialSummary,
} from "@tessary/shared-contracts";
import type { BadgeTone } from "../kit/badge";

const STATUS_TONES: Readonly<Record<DeconJobStatus, BadgeTone>> = {
  pending: "plain",
  running: "work",
  paused: "plain",
  capped: "warning",
  stale: "warning",
  failed: "danger",
  done: "settled",
  cancelled: "plain",
};

export const deconStatusBadgeClass = (status: DeconJobStatus): BadgeTone => STATUS_TONES[status];

type Review = Pick<DeconReviewRow, "status">;

/** The next review that the author has not decided. All of them are undecided from the start of the job. */
export const deconPendingReview = <Row extends Review>(reviews?: readonly Row[]): Row | null =>
  reviews?.find(({ status }) => status === "pending") ?? null;

export type DeconBannerKind = DeconJobStatus | "gate-paused";

export const deconBannerKind = ({ status }: Pick<DeconJob, "status">, reviews?: readonly Review[]): DeconBannerKind =>
  status === "paused" && deconPendingReview(reviews) ? "gate-paused" : status;

/** A novel without a single chapter cannot be read chapter by chapter. */
export function deconEligibleMaterials(materials: readonly MaterialSummary[]) {
  const isEligible = ({ status, chapterCount }: MaterialSummary) => status === "ready" && chapterCount > 0;
  return {
    eligible: materials.filter(isEligible),
    excluded: materials.filter((material) => !isEligible(material)),
  };
}

export const deconDimensionsForTier = (tier: DeconTier) =>
  tier === "coarse" ? DECON_DIMENSIONS.filter(({ id }) => id === "style") : DECON_DIMENSIONS;

/** What the deepest tier asks for, chosen as soon as the tier is. */
export const deconDeepPrefilledDimensions = (): string[] => [...DECON_CRAFT_DIMENSION_IDS];

const CRAFT_DIMENSIONS_OF_TIER: Readonly<Record<DeconTier, { least: number; most: number }>> = {
  coarse: { least: 0, most: 0 },
  fine: { least: 1, most: 3 },
  deep: { least: DECON_CRAFT_DIMENSION_IDS.length, most: DECON_CRAFT_DIMENSION_IDS.length },
};

/** The style is free to choose in every tier and does not count. */
export const deconCraftDimensionCount = (selected: readonly string[]): number =>
  selected.filter((id) => id !== "style").length;

export function deconDimensionSelectionIsValid(tier: DeconTier, selected: readonly string[]): boolean {
  const known: readonly string[] = DECON_DIMENSION_IDS;
  const count = deconCraftDimensionCount(selected);
  const { least, most } = CRAFT_DIMENSIONS_OF_TIER[tier];
  return selected.every((id) => known.includes(id)) && count >= least && count <= most;
}

/** A `budget` of null means no cap. */
export type DeconBudgetParse = { ok: true; budget: number | null } | { ok: false; reason: "nan" | "invalid" };

export function parseDeconBudgetInput(raw: string): DeconBudgetParse {
  const text = raw.trim();
  if (text === "") return { ok: true, budget: null };
  const budget = Number(text);
  if (Number.isNaN(budget)) return { ok: false, reason: "nan" };
  return Number.isFinite(budget) && budget > 0 ? { ok: true, budget } : { ok: false, reason: "invalid" };
}
