/*
 * Draws one merge review as a pressable row in the queue: the condensed claim as its text, then
 * chips for confidence, category, term and similarity, the tags, and the name of the material. The
 * row keeps no state and reads nothing from the store. Pressing it hands the review's id to the
 * parent.
 */
import type { CraftMergeReview, CraftTerm } from "@tessary/shared-contracts";
import { memo } from "react";
import { Badge } from "../kit/badge";
import { PressableRow } from "../kit/pressable-row";
import type { Lookup } from "../locales/translate";
import styles from "./card-row.module.css";
import { CategoryChip, ConfidenceChip, SimilarityChip, TermChip } from "./craft-chips";
import chips from "./craft-chips.module.css";
import { termDisplay } from "./craft-view";

interface ReviewRowProps {
  review: CraftMergeReview;
  terms: readonly CraftTerm[];
  materialName: string;
  /**
   * Takes the id, so one function can serve all rows. The row is memoized, and a new function per
   * row on each render would make it draw again every time.
   */
  onOpen: (reviewId: string) => void;
  t: Lookup;
}

/** A new claim that resembles a card. */
export const ReviewRow = memo(({ review, terms, materialName, onOpen, t }: ReviewRowProps) => {
  const { reviewId, similarity, newClaim } = review;
  return (
    <PressableRow
      className={styles.row}
      name={t("craft.merge.rowTitle")}
      text={newClaim.claim.condensed}
      onOpen={() => onOpen(reviewId)}
    >
      <span className={styles.badges}>
        <Badge className={chips.waiting}>{t("craft.badge.mergeCandidate")}</Badge>
      </span>
      <span className={styles.chips}>
        <ConfidenceChip confidence={newClaim.confidence} t={t} />
        <CategoryChip category={newClaim.category} t={t} />
        <TermChip name={termDisplay(newClaim.termId, terms)} />
      </span>
      <span className={styles.count}>
        <SimilarityChip similarity={similarity} t={t} />
      </span>
      <span className={styles.tags}>
        {newClaim.tags.map((tag) => (
          <span key={tag}>#{tag}</span>
        ))}
      </span>
      <span className={styles.time}>{materialName}</span>
    </PressableRow>
  );
});
// The component is an arrow function passed straight to memo and has no name of its own; this
// gives it one in React's developer tools and warnings.
ReviewRow.displayName = "ReviewRow";
