/*
 * Lists what the author still has to deal with, below a head that starts distillation for a whole
 * batch. Reviews and cards pass through the same tag and material filter, the cards are grouped by
 * material, and all of it is flattened into one array of keyed rows for the windowed list. Presses
 * on rows go back to the parent through callbacks, while the language, the loading flag and the
 * ledgers are read from the store.
 */
import type {
  CraftCardSummary,
  CraftDistillProgressEvent,
  CraftMergeReview,
  CraftTerm,
} from "@tessary/shared-contracts";
import { type RefObject, useMemo } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { EmptyState } from "../kit/empty-state";
import { Tooltip } from "../kit/tooltip";
import { type WindowedRow, WindowedRows } from "../kit/windowed-rows";
import { useI18n } from "../locales/use-i18n";
import { materialLabel } from "../material-library/material-label";
import { useAppStore } from "../store/use-app-store";
import { CraftCardRow } from "./card-row";
import styles from "./craft-page.module.css";
import { craftQueueCards, filterCraftCards, filterCraftMergeReviews, groupCraftCardsByMaterial } from "./craft-view";
import { failedDistillations } from "./distillations";
import { ReviewRow } from "./review-row";
import { LiveBadge } from "./running-strip";

interface CraftQueueViewProps {
  cards: readonly CraftCardSummary[];
  mergeReviews: readonly CraftMergeReview[];
  terms: readonly CraftTerm[];
  materialNames: Readonly<Record<string, string>>;
  progress: Readonly<Record<string, CraftDistillProgressEvent>>;
  tagFilter: readonly string[];
  /**
   * Null means that cards of all materials are wanted; it is turned into undefined for the filter.
   */
  materialFilter: string | null;
  listPlace?: RefObject<number>;
  onOpenCard: (cardId: string) => void;
  onOpenReview: (reviewId: string) => void;
  onToggleTag: (tag: string) => void;
  /** The materials that can be distilled now. */
  batchTargets: readonly string[];
  /**
   * Marks the batch button as busy; the parent owns this state.
   */
  batchBusy: boolean;
  onBatchDistill: () => void;
}

/** What waits for the author: claims that may be duplicates, and cards, under the materials that they come from. */
export function CraftQueueView(props: CraftQueueViewProps) {
  const { cards, mergeReviews, terms, materialNames, progress, tagFilter, materialFilter } = props;
  const { onOpenCard, onOpenReview, onToggleTag } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLoading = useAppStore((state) => state.craftCardsLoading);
  // Filtering and grouping are kept until one of the four inputs changes. Progress is not among
  // them, so an event about a running distillation redraws the badges without sorting the cards
  // anew.
  const { reviews, groups } = useMemo(() => {
    const filter = { tags: tagFilter, materialId: materialFilter ?? undefined };
    // The queue is worked out with the unfiltered reviews, while the reviews that are shown are
    // filtered separately in the next line.
    const queue = craftQueueCards(filterCraftCards(cards, filter), mergeReviews);
    return { reviews: filterCraftMergeReviews(mergeReviews, filter), groups: groupCraftCardsByMaterial(queue) };
  }, [cards, mergeReviews, tagFilter, materialFilter]);

  // Headings and entries share one flat list, in the order in which they are pushed. Each row
  // carries a view function instead of an element, so the list can decide when to draw it.
  const rows: WindowedRow[] = [];
  if (reviews.length > 0) {
    // Counts the reviews left after filtering, so the heading agrees with the rows below it.
    const count = reviews.length;
    rows.push({
      key: "reviews",
      view: () => <h2 className={styles.head}>{t("craft.merge.pendingTitle", { count })}</h2>,
    });
  }
  for (const review of reviews) {
    const materialName = materialLabel(materialNames, review.newClaim.materialId);
    const row = { review, terms, materialName, t, onOpen: onOpenReview };
    rows.push({ key: review.reviewId, view: () => <ReviewRow {...row} /> });
  }
  // Here cards means those of the group and hides the outer cards, which hold the whole list.
  for (const { materialId, cards } of groups) {
    // An empty material id stands for cards without a material: they get the "unlinked" heading
    // and no live badge, as there is no material whose progress could be looked up.
    const head = () => (
      <h2 className={styles.head}>
        <span title={materialId}>
          {materialId ? materialLabel(materialNames, materialId) : t("craft.queue.unlinkedMaterial")}
        </span>
        <Badge>{t("craft.queue.groupCount", { count: cards.length })}</Badge>
        {materialId && <LiveBadge run={progress[materialId]} t={t} />}
      </h2>
    );
    // The prefix keeps the key of a heading apart from those of its cards: material m1 with card
    // c1 gives "of m1" and "m1 c1".
    rows.push({ key: `of ${materialId}`, view: head });
    for (const card of cards) {
      const row = { card, terms, tagFilter, onToggleTag, onOpen: onOpenCard };
      // The material is part of the key, so that a card listed under two materials would still
      // have two different keys.
      rows.push({ key: `${materialId} ${card.cardId}`, view: () => <CraftCardRow {...row} /> });
    }
  }
  // With no rows, nothing is said while the cards load. Afterwards the text depends on the
  // unfiltered cards: if there are some but none is left in the queue, the queue is called empty,
  // and if there are none at all, the list is.
  return (
    <>
      <BatchHead {...props} />
      {rows.length > 0 ? (
        <WindowedRows rows={rows} place={props.listPlace} />
      ) : (
        !isLoading && <EmptyState title={t(cards.length > 0 ? "craft.queue.empty" : "craft.list.empty")} />
      )}
    </>
  );
}

function BatchHead({
  batchTargets,
  batchBusy,
  onBatchDistill,
}: Pick<CraftQueueViewProps, "batchTargets" | "batchBusy" | "onBatchDistill">) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const ledgers = useAppStore((state) => state.craftDistillLedgers);
  // Of the current targets, those whose last attempt failed. Ledgers of materials outside the
  // batch are left out, so the failure count cannot take in materials that the button would not
  // run again.
  const failed = useMemo(() => failedDistillations(batchTargets, ledgers), [batchTargets, ledgers]);
  const count = batchTargets.length;
  // With no targets the button is disabled and the hint says why; otherwise the hint gives their
  // number. The reason shown below for failures is that of the last failed ledger alone, even when
  // several failed.
  const hint = count === 0 ? t("craft.distill.batchEmpty") : t("craft.distill.batchRunHint", { count });
  return (
    <div className={styles.batch}>
      <h2>{t("craft.distill.batchHead")}</h2>
      <Badge>{t("craft.distill.batchCount", { count })}</Badge>
      <Tooltip label={hint} placement="top" multiline>
        <span className={styles.run}>
          <Button small busy={batchBusy} disabled={count === 0} onClick={onBatchDistill}>
            {t("craft.distill.batchRun")}
          </Button>
        </span>
      </Tooltip>
      {failed.length > 0 && (
        <p className={styles.failed}>
          {t("craft.distill.batchFailed", { count: failed.length, reason: failed.at(-1)?.error ?? "" })}
        </p>
      )}
    </div>
  );
}
