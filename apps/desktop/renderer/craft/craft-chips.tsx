/*
 * Small badges shared by the craft views for status, confidence, category, term, dispute and
 * similarity. They hold no state: the caller passes the value and, where there is text to
 * translate, the lookup. Tiers and status keys come from `craft-view`, so a card is rated alike
 * wherever it is shown.
 */
import type { CraftCardCategory, CraftCardStatus } from "@tessary/shared-contracts";
import { Badge } from "../kit/badge";
import type { Lookup } from "../locales/translate";
import styles from "./craft-chips.module.css";
import { craftConfidenceTier, craftStatusBadgeKey } from "./craft-view";

// What a card or a claim is, in a word each.

interface StatusBadgeProps {
  status: CraftCardStatus;
  /** The seal, for the one card that is open. In a list nearly every row would have it. */
  sealed?: boolean;
  t: Lookup;
}

/**
 * `sealed` matters only for a status that is neither rejected nor verified, since those two return
 * before it is read.
 */
export function StatusBadge({ status, sealed, t }: StatusBadgeProps) {
  const text = t(craftStatusBadgeKey(status));
  if (status === "rejected") return <Badge tone="danger">{text}</Badge>;
  if (status === "verified") return <Badge tone="settled">{text}</Badge>;
  return sealed ? <Badge tone="author">{text}</Badge> : <Badge className={styles.waiting}>{text}</Badge>;
}

/**
 * The tier is taken from the exact number, the hint from the rounded one: 0.7999 reads "0.80" in
 * the hint, yet still counts as "mid".
 */
export function ConfidenceChip({ confidence, t }: { confidence: number; t: Lookup }) {
  return (
    <Badge hint={t("craft.confidence.tooltip", { value: confidence.toFixed(2) })}>
      {t(`craft.confidence.${craftConfidenceTier(confidence)}`)}
    </Badge>
  );
}

export const CategoryChip = ({ category, t }: { category: CraftCardCategory; t: Lookup }) => (
  <Badge tone="settled">{t(`craft.category.${category}`)}</Badge>
);

export const TermChip = ({ name }: { name: string }) => <Badge className={styles.term}>{name}</Badge>;

export const DisputeBadge = ({ t }: { t: Lookup }) => (
  <Badge tone="warning" hint={t("craft.badge.disputeHint")}>
    {t("craft.badge.dispute")}
  </Badge>
);

/**
 * Two decimals are shown: 0.876 reads "0.88".
 */
export const SimilarityChip = ({ similarity, t }: { similarity: number; t: Lookup }) => (
  <Badge hint={t("craft.merge.similarityHint")}>{t("craft.merge.similarity", { value: similarity.toFixed(2) })}</Badge>
);
