/*
 * Shows one merge review: the new claim on one side, the existing card on the other, and three
 * answers above them. The review comes from the store by its id, and its card id then drives a
 * separate fetch of the full card. An answer goes out through the store, and on success the author
 * is told and the view closes if it still shows that review. If the review is no longer in the
 * store, a short text replaces the columns and the answers, while the back button stays.
 */
import {
  type CraftCard,
  type CraftClaim,
  type CraftMergeReview,
  type CraftMergeReviewAction,
  errorMessage,
} from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { sendAndTell } from "../shell/send-and-tell";
import { craftRequests } from "../store/craft/craft-requests";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import { ClaimList } from "./claim-list";
import { CategoryChip, ConfidenceChip, SimilarityChip, StatusBadge, TermChip } from "./craft-chips";
import { craftRankLabelKey, termDisplay } from "./craft-view";
import styles from "./merge-review.module.css";

/**
 * The message told after each answer. Its keys are the actions themselves, so a new action needs
 * an entry here for the lookup in resolve to hold.
 */
const DECIDED_KEYS = {
  merge: "craft.toast.mergeMerged",
  independent: "craft.toast.mergeIndependent",
  dismiss: "craft.toast.mergeDismissed",
} as const;

/** A new claim beside the card that it resembles, for the author to decide. */
export function CraftMergeReviewView({ reviewId }: { reviewId: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // This is undefined once the review has left the store, which can happen while the view is open.
  // The hook below is still called then, with an undefined card id, because hooks must run in the
  // same order on every render.
  const review = useAppStore((state) => state.craftMergeReviews.find((open) => open.reviewId === reviewId));
  const existing = useExistingCard(review?.existingCardId);
  // The answer that is being sent, or undefined when none is. It both marks the pressed button as
  // busy and blocks the other two.
  const [decision, setDecision] = useState<CraftMergeReviewAction>();

  async function resolve(action: CraftMergeReviewAction) {
    if (decision) return;
    setDecision(action);
    const { resolveCraftMergeReview } = useAppStore.getState();
    const reply = await sendAndTell(() => resolveCraftMergeReview({ reviewId, action }), "craft.toast.mergeFailed");
    // Cleared whether the answer was accepted or not, so that after a failure the author can press
    // again. Without a reply the view stays open and no success is told.
    setDecision(undefined);
    if (!reply) return;
    tellAuthor(useAppStore, "success", DECIDED_KEYS[action]);
    // The author may have gone on to the next one.
    const { craftActiveReviewId, closeCraftMergeReview } = useAppStore.getState();
    // reviewId belongs to the render in which the button was pressed, while the active id is read
    // afresh after the wait. If the author answered one review and opened another meanwhile, the
    // ids differ and the second one stays open.
    if (craftActiveReviewId === reviewId) closeCraftMergeReview();
  }
  // Builds one answer button. While "merge" is being sent, that button is busy and the other two
  // are disabled. isImpossible is set for merging when the card is known to be gone (null), since
  // there is then nothing to merge into; a card still loading or not fetched does not set it.
  const answer = (action: CraftMergeReviewAction, isImpossible = false) => (
    <Button
      busy={decision === action}
      disabled={isImpossible || (decision !== undefined && decision !== action)}
      onClick={() => void resolve(action)}
    >
      {t(`craft.merge.${action}`)}
    </Button>
  );
  return (
    <div className={styles.review}>
      <div className={styles.toolbar}>
        <IconButton
          icon="arrow_back"
          label={t("craft.card.back")}
          placement="top"
          onClick={useAppStore.getState().closeCraftMergeReview}
        />
        {review && (
          <>
            <h1>{t("craft.merge.title")}</h1>
            <SimilarityChip similarity={review.similarity} t={t} />
            <span className={styles.answers}>
              {answer("merge", existing === null)}
              {answer("independent")}
              {answer("dismiss")}
            </span>
          </>
        )}
      </div>
      {review ? (
        <>
          <DisputeLine hint={review.disputeHint} t={t} />
          <div className={styles.columns}>
            <NewClaim claim={review.newClaim} t={t} />
            <ExistingCard existing={existing} t={t} />
          </div>
        </>
      ) : (
        <p>{t("craft.merge.reviewGone")}</p>
      )}
    </div>
  );
}

/** Null when there is no such card, a text when it could not be fetched. */
type ExistingCardState = CraftCard | null | string | undefined;

/**
 * Fetches the card and tells its four states apart by type: undefined while it loads, null when
 * there is none, a string for an error message, and an object for the card itself. It fetches
 * again when the card id changes.
 */
function useExistingCard(cardId: string | undefined): ExistingCardState {
  const [existing, setExisting] = useState<ExistingCardState>();
  useEffect(() => {
    if (cardId === undefined) return;
    // Each run of the effect has its own flag, which the cleanup lowers. If the id changes from
    // one card to another before the first reply, that late reply is dropped instead of
    // overwriting the second card.
    let isAwaited = true;
    const show = (answer: ExistingCardState) => isAwaited && setExisting(answer);
    // Going back to undefined shows the loading text, so the former card does not stand beside a
    // claim that it has nothing to do with.
    setExisting(undefined);
    craftRequests(useAppStore.desktop)
      .getCraftCard(cardId)
      .then(show, (error) => show(errorMessage(error)));
    return () => {
      isAwaited = false;
    };
  }, [cardId]);
  return existing;
}

/**
 * Three cases: no hint at all says that the prediction is unavailable, a predicted dispute warns
 * with its reason, and a hint without a dispute says there is none. The missing hint has to be
 * tested first, so that it is not taken for "no dispute".
 */
function DisputeLine({ hint, t }: { hint: CraftMergeReview["disputeHint"]; t: Lookup }) {
  if (!hint) return <Notice>{t("craft.merge.disputeUnavailable")}</Notice>;
  if (hint.dispute) return <Notice tone="warning">{t("craft.merge.disputePredicted", { reason: hint.reason })}</Notice>;
  return (
    <Notice className={styles.clean} icon="check">
      {t("craft.merge.noDispute")}
    </Notice>
  );
}

function NewClaim({ claim, t }: { claim: CraftMergeReview["newClaim"]; t: Lookup }) {
  // The terms are needed to turn the claim's term id into a name for display.
  const terms = useAppStore((state) => state.craftTerms);
  return (
    <section>
      <header>
        <h2>{t("craft.merge.newClaim")}</h2>
        <ConfidenceChip confidence={claim.confidence} t={t} />
      </header>
      <div className={styles.chips}>
        <CategoryChip category={claim.category} t={t} />
        <TermChip name={termDisplay(claim.termId, terms)} />
        <Badge>{claim.author ?? t("craft.card.unknownAuthor")}</Badge>
      </div>
      <Claim claim={claim.claim} tags={claim.tags} t={t} />
      <blockquote>{claim.quote}</blockquote>
    </section>
  );
}

function ExistingCard({ existing, t }: { existing: ExistingCardState; t: Lookup }) {
  const terms = useAppStore((state) => state.craftTerms);
  // typeof null is "object" too, so a missing card passes this test but still yields null. Card is
  // thus set just when there is something to show, and the raw state is kept for telling the
  // error, the missing card and the loading text apart below.
  const card = typeof existing === "object" ? existing : null;
  return (
    <section>
      <header>
        <h2>{t("craft.merge.existing")}</h2>
        {card && <StatusBadge status={card.status} t={t} />}
      </header>
      {typeof existing === "string" && <Notice tone="danger">{t("craft.list.error", { message: existing })}</Notice>}
      {existing === null && <Notice tone="danger">{t("craft.merge.existingGone")}</Notice>}
      {existing === undefined && <p>{t("craft.list.loading")}</p>}
      {card && (
        <>
          <strong>{card.title}</strong>
          <div className={styles.chips}>
            <CategoryChip category={card.category} t={t} />
            <TermChip name={termDisplay(card.termId, terms)} />
          </div>
          <Claim claim={card.claim} tags={card.tags} t={t} />
          {card.teachings.map(({ teachingId, author, stale, rank, quote }) => (
            <article key={teachingId}>
              <div className={styles.chips}>
                <Badge>{author ?? t("craft.card.unknownAuthor")}</Badge>
                {stale && <Badge tone="warning">{t("craft.badge.stale")}</Badge>}
                <span className={styles.rank}>{t(craftRankLabelKey(rank))}</span>
              </div>
              <blockquote>{quote}</blockquote>
            </article>
          ))}
        </>
      )}
    </section>
  );
}

/**
 * Shared by both columns, so that the new claim and the card's claim show their parts in the same
 * order and can be compared point by point. The tags are used as keys and so should not repeat
 * within a claim.
 */
function Claim({ claim, tags, t }: { claim: CraftClaim; tags: readonly string[]; t: Lookup }) {
  return (
    <>
      <blockquote className={styles.condensed}>{claim.condensed}</blockquote>
      <ClaimList titleKey="craft.merge.points" items={claim.points} t={t} />
      <ClaimList titleKey="craft.merge.scenarios" items={claim.scenarios} t={t} />
      <ClaimList titleKey="craft.merge.counterexamples" items={claim.counterexamples} t={t} />
      {tags.length > 0 && (
        <div className={styles.chips}>
          {tags.map((tag) => (
            <Badge key={tag}>#{tag}</Badge>
          ))}
        </div>
      )}
    </>
  );
}
