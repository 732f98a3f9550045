/*
 * Holds the rules of the craft views as pure functions, apart from React and the store: which
 * cards pass a filter, which need the author and in what order, how they are grouped and counted,
 * and how a distillation is shown. They return new lists or objects and leave their input as it
 * was, so views can memoize on the store's lists. Texts are made through the `Lookup` passed in or
 * left to the caller as keys.
 */
import type {
  CraftCard,
  CraftCardStatus,
  CraftCardSummary,
  CraftDistillLedger,
  CraftDistillPhase,
  CraftDistillProgressEvent,
  CraftDistillStats,
  CraftMergeReview,
  CraftTeachingRank,
  CraftTerm,
} from "@tessary/shared-contracts";
import { errorText } from "../locales/error-text";
import type { Lookup } from "../locales/translate";

/**
 * Both bounds are exclusive: a confidence equal to one belongs to the next tier, so 0.5 is "mid"
 * and 0.8 is "high".
 */
export const CRAFT_CONFIDENCE_LOW_MAX = 0.5;
export const CRAFT_CONFIDENCE_MID_MAX = 0.8;

export type CraftConfidenceTier = "low" | "mid" | "high";

export function craftConfidenceTier(confidence: number): CraftConfidenceTier {
  if (confidence < CRAFT_CONFIDENCE_LOW_MAX) return "low";
  return confidence < CRAFT_CONFIDENCE_MID_MAX ? "mid" : "high";
}

/** All that is given has to hold; of the tags, one is enough. */
export interface CraftCardFilter {
  status?: CraftCardStatus;
  materialId?: string;
  tags?: readonly string[];
}

/**
 * No wanted tags means no restriction. The default covers a filter that leaves `tags` out.
 */
const hasAnyTag = (tags: readonly string[], wanted: readonly string[] = []) =>
  wanted.length === 0 || tags.some((tag) => wanted.includes(tag));

export const filterCraftCards = (
  cards: readonly CraftCardSummary[],
  { status, materialId, tags }: CraftCardFilter,
): CraftCardSummary[] =>
  cards.filter(
    (card) =>
      (!status || card.status === status) &&
      (!materialId || card.materialIds.includes(materialId)) &&
      hasAnyTag(card.tags, tags),
  );

/** Those still to be decided. */
export const filterCraftMergeReviews = (
  reviews: readonly CraftMergeReview[],
  { materialId, tags }: CraftCardFilter,
): CraftMergeReview[] =>
  reviews.filter(
    ({ resolution, newClaim }) =>
      resolution === null && (!materialId || newClaim.materialId === materialId) && hasAnyTag(newClaim.tags, tags),
  );

/** The cards that need the author, the most pressing first. `openReviews` are those still to be decided. */
export function craftQueueCards(
  cards: readonly CraftCardSummary[],
  openReviews: readonly CraftMergeReview[],
): CraftCardSummary[] {
  // A set, because the comparison below asks for membership again and again while sorting.
  const underReview = new Set(openReviews.map(({ existingCardId }) => existingCardId));
  // `filter` gives a new array, so the sort in place does not reorder the caller's cards. In the
  // comparison a difference of 0 falls through `||` to the next key: under review, disputed, lower
  // confidence, later change.
  return cards
    .filter((card) => card.status === "pending_review" || card.dispute || card.staleTeachingCount > 0)
    .sort(
      (a, b) =>
        Number(underReview.has(b.cardId)) - Number(underReview.has(a.cardId)) ||
        Number(b.dispute) - Number(a.dispute) ||
        a.confidence - b.confidence ||
        compareTexts(b.updatedAt, a.updatedAt),
    );
}

/**
 * Compares by code unit, without regard to locale. For ISO times in one format that is also their
 * order in time; the caller passes `b` first to get the latest on top.
 */
function compareTexts(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

export interface CraftCardGroup {
  /** Absent for the cards that come from no material. */
  materialId?: string;
  cards: CraftCardSummary[];
}

/** A card with several materials stands in the group of each. */
export function groupCraftCardsByMaterial(cards: readonly CraftCardSummary[]): CraftCardGroup[] {
  // A `Map` keeps the order of insertion, so groups follow the first card that names their
  // material, and cards within a group keep the order given.
  const byMaterial = new Map<string, CraftCardSummary[]>();
  const unlinked: CraftCardSummary[] = [];
  for (const card of cards) {
    if (card.materialIds.length === 0) unlinked.push(card);
    for (const materialId of card.materialIds) {
      const group = byMaterial.get(materialId);
      if (group) group.push(card);
      else byMaterial.set(materialId, [card]);
    }
  }
  // The same card object may stand in several groups, so a card's id is unique only within its
  // group. The group without a material is added last, and only if it has cards.
  const groups: CraftCardGroup[] = [...byMaterial].map(([materialId, cards]) => ({ materialId, cards }));
  return unlinked.length > 0 ? [...groups, { cards: unlinked }] : groups;
}

export interface CraftStats {
  pending: number;
  verified: number;
  rejected: number;
  dispute: number;
  pendingTerms: number;
}

/**
 * Disputes are counted apart from status, so the numbers may add up to more than there are cards:
 * a rejected card in dispute counts in both.
 */
export function craftStats(cards: readonly CraftCardSummary[], terms: readonly CraftTerm[]): CraftStats {
  const withStatus = (status: CraftCardStatus) => cards.filter((card) => card.status === status).length;
  return {
    pending: withStatus("pending_review"),
    verified: withStatus("verified"),
    rejected: withStatus("rejected"),
    dispute: cards.filter(({ dispute }) => dispute).length,
    pendingTerms: terms.filter(({ status }) => status === "pending").length,
  };
}

export interface DistilledMaterialBadge {
  state: "done";
  /**
   * New and automatically merged cards together: 3 new and 2 merged make 5.
   */
  cardCount: number;
  newCards: number;
  mergedAuto: number;
  stats: CraftDistillStats;
  /** A note on the run. */
  error: string | null;
}
export type MaterialDistillBadge =
  | { state: "idle" | "pending" | "material-deleted" }
  | { state: "running"; phase: CraftDistillPhase; elapsedMs: number }
  | { state: "failed"; error: string | null }
  | DistilledMaterialBadge;

/** How far the distillation of a material is. What is heard of it while it runs wins over what is stored. */
export function materialDistillBadge(
  materialId: string,
  ledgers: readonly CraftDistillLedger[],
  progress: Readonly<Record<string, CraftDistillProgressEvent>>,
): MaterialDistillBadge {
  // Only a live "running" or "pending" settles the badge. Any other live status falls through to
  // the ledger, which has the counts and the error that a finished run is shown with.
  const live = progress[materialId];
  if (live?.status === "running" && live.phase) {
    return { state: "running", phase: live.phase, elapsedMs: live.elapsedMs };
  }
  if (live?.status === "running" || live?.status === "pending") return { state: "pending" };

  // The first row for the material counts. With no row, and nothing live, the material is idle.
  const ledger = ledgers.find((row) => row.materialId === materialId);
  if (!ledger) return { state: "idle" };
  const { status, phase, stats, error } = ledger;
  // The stored row is read for its phase only, so the time starts at 0 until a live event brings a
  // real one.
  if (status === "running") return phase ? { state: "running", phase, elapsedMs: 0 } : { state: "pending" };
  if (status === "failed") return { state: "failed", error };
  // What is left needs no further data, so the status itself serves as the state. Any status added
  // to the contract has to fit the badge type or get its own branch above.
  if (status !== "done") return { state: status };
  const { newCards, mergedAuto } = stats;
  return { state: "done", cardCount: newCards + mergedAuto, newCards, mergedAuto, stats, error };
}

/**
 * The first two lines are fixed, as the tests rely on; one on merge reviews and one for each note
 * follow when there are any.
 */
export function craftDoneTooltipLines(badge: DistilledMaterialBadge, t: Lookup): string[] {
  const { claims, anchored, droppedNoAnchor, droppedMalformed, droppedNoCategory, mergeReviews } = badge.stats;
  const lines = [
    t("craft.distill.doneTooltipStats", { claims, anchored, droppedNoAnchor, droppedMalformed, droppedNoCategory }),
    t("craft.distill.doneTooltip", { newCards: badge.newCards, mergedAuto: badge.mergedAuto }),
  ];
  if (mergeReviews > 0) lines.push(t("craft.distill.doneReviews", { count: mergeReviews }));
  // One `error` text may hold several notes. The split takes only a "；" that stands right before
  // the start of a known note, and the lookahead leaves that start in the next piece. In
  // "A；再抑；去重不可用" the first mark stays and the second divides. A null error adds no line.
  for (const note of badge.error?.split(NEXT_NOTE) ?? [])
    lines.push(t("craft.distill.doneErrorNote", { note: errorText(note, t) }));
  return lines;
}

/** The claims that a note names may hold such a mark, too. */
const NEXT_NOTE = /；(?=\d+ 条主张归类失败|去重不可用)/;

/**
 * This key and the two below end in the value itself, so a new status, rank or phase needs a text
 * under the same name.
 */
export const craftStatusBadgeKey = (status: CraftCardStatus) => `craft.status.${status}`;
export const craftRankLabelKey = (rank: CraftTeachingRank) => `craft.rank.${rank}`;
export const craftPhaseLabelKey = (phase: CraftDistillPhase) => `craft.phase.${phase}`;

/** The name of a term, or its id when the term is gone. */
export const termDisplay = (termId: string, terms: readonly CraftTerm[]): string =>
  terms.find((term) => term.termId === termId)?.name ?? termId;

/** The fields of a card as texts to be edited; lists have an item a line. */
export interface CraftCardDraft {
  title: string;
  condensed: string;
  points: string;
  scenarios: string;
  counterexamples: string;
}

/**
 * Joins each list with line breaks, the counterpart of `linesOf`. Items survive the way there and
 * back if they have no line break, no blanks at either end and are not empty.
 */
export const baselineDraft = ({ title, claim }: CraftCard): CraftCardDraft => ({
  title,
  condensed: claim.condensed,
  points: claim.points.join("\n"),
  scenarios: claim.scenarios.join("\n"),
  counterexamples: claim.counterexamples.join("\n"),
});

/**
 * Trims before it filters, so lines of nothing but blanks vanish, and so does the "\r" of a
 * Windows line ending. An empty field gives an empty list, not one with an empty item.
 */
export const linesOf = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
