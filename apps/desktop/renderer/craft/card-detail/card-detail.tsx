/*
 * Loads one card into the app store, shows it and lets the author judge it. Reviews of the card
 * and of its teachings share one path: `judge` from `useVerdicts` calls `runReview`, and the card
 * shown is whatever the store then holds. The reject button, the form for the reason and the
 * teachings are separate components, so their common state is held at the top and passed down.
 * Edits of the card's own fields go through `CardForm` instead.
 */
import type { CraftCard, CraftCardReviewInput } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { Field } from "../../kit/field";
import { IconButton } from "../../kit/icon-button";
import { Notice } from "../../kit/notice";
import { TextInput } from "../../kit/text-input";
import { interpolate, type Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { ConfidenceChip, DisputeBadge, StatusBadge } from "../craft-chips";
import styles from "./card-detail.module.css";
import { CardForm } from "./card-form";
import { runReview } from "./card-saves";
import { Teachings } from "./teachings";

/** One card, to be corrected and judged. It has no save button: what is typed or chosen is stored at once. */
export function CraftCardDetail({ cardId }: { cardId: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // While a card is on its way, the last one is still there.
  const card = useAppStore(({ craftCardDetail }) => (craftCardDetail?.cardId === cardId ? craftCardDetail : null));
  // Used only while there is no card to show, so loading the same card again does not replace it
  // with the loading line.
  const isLoading = useAppStore((state) => state.craftCardDetailLoading);
  const error = useAppStore((state) => state.craftCardDetailError);
  // Held here because the toolbar opens the form, the form below it changes the reason, and the
  // teachings need `judge`.
  const verdicts = useVerdicts();
  // Runs again for another `cardId`. `void` drops the promise, since React takes what an effect
  // returns for a cleanup function.
  useEffect(() => void useAppStore.getState().loadCraftCard(cardId, false), [cardId]);

  return (
    <div className={styles.detail}>
      <div className={styles.toolbar}>
        <IconButton
          icon="arrow_back"
          label={t("craft.card.back")}
          placement="top"
          onClick={useAppStore.getState().clearCraftCard}
        />
        {card && (
          <>
            <StatusBadge sealed status={card.status} t={t} />
            <ConfidenceChip confidence={card.confidence} t={t} />
            {card.dispute && <DisputeBadge t={t} />}
            <Verdicts card={card} verdicts={verdicts} t={t} />
          </>
        )}
      </div>
      {card && verdicts.reason !== undefined && <RejectForm card={card} verdicts={verdicts} t={t} />}
      {card?.status === "rejected" && card.rejectReason !== null && (
        // The author's own words: "empty" says nothing of a file here.
        <Notice tone="danger">{interpolate(t("craft.card.rejectReasonShown"), { reason: card.rejectReason })}</Notice>
      )}
      {!card && isLoading && <p className={styles.faint}>{t("craft.list.loading")}</p>}
      {error !== null && (
        <Notice tone="danger" role="alert">
          {t("craft.list.error", { message: error })}
        </Notice>
      )}
      {card && (
        <>
          <CardForm card={card} t={t} />
          <Teachings card={card} judge={verdicts.judge} t={t} />
        </>
      )}
    </div>
  );
}

type Judge = (input: CraftCardReviewInput, successKey: string) => Promise<void>;
interface VerdictState {
  /** Of a rejection; undefined while its form is closed. */
  reason: string | undefined;
  /**
   * An empty string opens the form with nothing typed; undefined closes it and drops the text.
   */
  setReason: (reason: string | undefined) => void;
  /** The verdict under way. It waits for a text that is still being saved. */
  pending: CraftCardReviewInput["action"];
  judge: Judge;
}

/**
 * Keeps the typed reason and the running verdict together, since the end of a review changes both.
 */
function useVerdicts(): VerdictState {
  const [reason, setReason] = useState<string>();
  const [pending, setPending] = useState<CraftCardReviewInput["action"]>();
  async function judge(input: CraftCardReviewInput, successKey: string) {
    // A review without an action leaves the buttons alone. With one, its name is kept, so that
    // only the matching button shows as busy.
    if (input.action) setPending(input.action);
    const isDone = await runReview(input, successKey);
    if (input.action) setPending(undefined);
    // After a refusal the form stays open with its text, and the author can try again without
    // retyping.
    if (isDone) setReason(undefined);
  }
  return { reason, setReason, pending, judge };
}

interface VerdictsProps {
  card: CraftCard;
  verdicts: VerdictState;
  t: Lookup;
}

/**
 * Offers what the card's status allows: a rejected card can only be recovered, and any other can
 * be rejected. Verifying is added for a card that awaits review or has gone stale.
 */
function Verdicts({ card: { cardId, status, teachings }, verdicts, t }: VerdictsProps) {
  // One stale teaching is enough: a verified card with two teachings, one of them stale, gets the
  // verify button again.
  const isStale = status === "verified" && teachings.some(({ stale }) => stale);
  const { reason, setReason, pending, judge } = verdicts;
  return (
    <span className={styles.verdicts}>
      {status === "rejected" ? (
        <Button
          busy={pending === "recover"}
          onClick={() => void judge({ cardId, action: "recover" }, "craft.toast.recovered")}
        >
          {t("craft.card.recover")}
        </Button>
      ) : (
        <Button aria-expanded={reason !== undefined} onClick={() => setReason(reason === undefined ? "" : undefined)}>
          {t("craft.card.reject")}
        </Button>
      )}
      {(status === "pending_review" || isStale) && (
        <Button
          primary
          busy={pending === "verify"}
          onClick={() => void judge({ cardId, action: "verify" }, "craft.toast.verified")}
        >
          {t("craft.card.verify")}
        </Button>
      )}
    </span>
  );
}

/**
 * Rendered only while `reason` is defined, so the default of an empty string is there for the type
 * and the text input.
 */
function RejectForm({ card: { cardId }, verdicts, t }: VerdictsProps) {
  const { reason = "", setReason, pending, judge } = verdicts;
  // A reason is optional. Two spaces trim to nothing and become undefined, and spreading that adds
  // no key, so the review is sent without `rejectReason`; " too vague " is sent as "too vague".
  const rejectReason = reason.trim() || undefined;
  return (
    <div className={styles.rejection}>
      <Field label={t("craft.card.rejectReasonLabel")}>
        <TextInput value={reason} onValueChange={setReason} />
      </Field>
      <Button
        danger
        busy={pending === "reject"}
        onClick={() =>
          void judge({ cardId, action: "reject", ...(rejectReason && { rejectReason }) }, "craft.toast.rejected")
        }
      >
        {t("craft.card.rejectConfirm")}
      </Button>
    </div>
  );
}
