/*
 * Lets the author decide on each finding that a run escalated, then sends all decisions at once.
 * The outer card reads the findings of the session and renders nothing when there are none. Picks
 * and the added note are read from the store and written back to it, so the inner component holds
 * no state of its own. On submission they become one feedback text, and a single revision among
 * the picks decides whether the run redoes its work or accepts it.
 */
import type { Disposition, EscalateFindingsEntry } from "../../agent-panel/escalate-findings";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { TextArea } from "../../kit/text-area";
import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { Manuscript } from "../manuscript";
import { FindingLine } from "../timeline/finding-line";
import type { EscalateAdjudicationCardProps } from "./card-props";
import styles from "./escalation.module.css";
import { synthesizeEscalateFeedback } from "./escalation-feedback";
import card from "./review-card.module.css";

/**
 * The order of the buttons under each finding. Only the first two count as a decision for the
 * submission.
 */
const DISPOSITIONS: readonly Disposition[] = ["accept", "revise", "ignore"];

/**
 * Findings of which the run does not know whether they are faults: the author decides on each. What they have decided so
 * far outlasts the card, and a lap that fails.
 */
export function EscalateAdjudicationCard({ sessionId }: EscalateAdjudicationCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const findings = useAppStore((state) => state.escalateFindingsBySession[sessionId]);
  // An empty list is treated like a missing one, so the card below can rely on at least one
  // finding.
  if (!findings || findings.items.length === 0) return null;
  return <Adjudication sessionId={sessionId} findings={findings} t={t} />;
}

interface AdjudicationProps {
  sessionId: string;
  findings: EscalateFindingsEntry;
  t: Lookup;
}

/**
 * Before the first choice there are no picks, hence the empty default; the places of the picks
 * match those of the items. A missing draft switches the hint to its wording for a plan and leaves
 * the manuscript out.
 */
function Adjudication({ sessionId, findings: { route, items, picks = [], draft }, t }: AdjudicationProps) {
  // True while a decision for this session is on its way; the choices, the note and both footer
  // buttons are then disabled.
  const isResuming = useAppStore((state) => state.reviewResumingBySession[sessionId] === true);
  // The note is kept per session as the redo notes in the store, so it outlasts the card just as
  // the picks do.
  const supplement = useAppStore((state) => state.redoNotesBySession[sessionId] ?? "");
  const { setRedoNotes, setDispositions } = useAppStore.getState();
  const accepted = picks.filter((pick) => pick === "accept").length;
  const revised = picks.filter((pick) => pick === "revise").length;
  // Ignoring findings alone is not enough to submit: at least one has to be accepted or revised.
  const isDecided = accepted + revised > 0;

  // Builds a whole new list from the items, so it has an entry for every finding even if the old
  // one was shorter. With picks of accept and nothing, choosing accept at place 0 clears it, while
  // choosing revise at place 1 gives accept and revise.
  const pick = (place: number, choice: Disposition) =>
    setDispositions(
      sessionId,
      items.map((_, at) => (at !== place ? picks[at] : picks[at] === choice ? undefined : choice)),
    );
  const submit = () => {
    // Read at the time of the click; the component does not need to render again when these
    // actions change.
    const { reviewRedo, reviewAcceptFinal } = useAppStore.getState();
    // Built from the full list, so the numbers in the text match the group labels on the card.
    // Ignored and undecided findings are left out of it.
    const feedback = synthesizeEscalateFeedback(items, picks, supplement);
    // One revision sends the whole set as a redo, with the accepted findings named in the same
    // feedback: two accepted and one revised is still a redo. Without any revision the run is
    // accepted. The two actions take the feedback and the session id in different positions.
    if (revised > 0) void reviewRedo(feedback, sessionId);
    else void reviewAcceptFinal(undefined, sessionId, feedback);
  };

  return (
    <section className={card.card} aria-label={t("writing.review.escalate.title")}>
      <header>
        <Badge tone="warning">{nameOf("escalate", t)}</Badge>
        <h2>{t("writing.review.escalate.title")}</h2>
        {isResuming && <span role="status">{t("agent.reviewResuming")}</span>}
      </header>
      <p className={card.hint}>{t(draft ? "writing.review.escalate.hint" : "writing.review.escalate.planHint")}</p>
      {route && <p className={card.hint}>{t("writing.review.escalate.route", { route: nameOf(route, t) })}</p>}
      <h3>
        {t("writing.review.escalate.itemsTitle")}{" "}
        <small>{t("writing.review.escalate.itemsCount", { n: items.length })}</small>
      </h3>
      <ol className={styles.findings}>
        {items.map(({ severity, subClass, explanation, quote, location }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: findings are known by their places
          <li key={at} data-pick={picks[at] ?? "none"}>
            <FindingLine
              severity={severity}
              label={subClass}
              note={explanation}
              quote={quote}
              location={location}
              t={t}
            />
            {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for what a form sends */}
            <div role="group" aria-label={`#${at + 1}`}>
              {DISPOSITIONS.map((choice) => (
                <Button
                  key={choice}
                  small
                  aria-pressed={picks[at] === choice}
                  disabled={isResuming}
                  onClick={() => pick(at, choice)}
                >
                  {t(`writing.review.escalate.pick.${choice}`)}
                </Button>
              ))}
            </div>
          </li>
        ))}
      </ol>
      {draft && <Manuscript text={draft} />}
      <div className={card.decisions}>
        <TextArea
          rows={2}
          value={supplement}
          onValueChange={(notes) => setRedoNotes(sessionId, notes)}
          placeholder={t("writing.review.escalate.supplementPlaceholder")}
          disabled={isResuming}
        />
        <footer>
          {!isDecided && <p className={card.missing}>{t("writing.review.escalate.submitDisabledHint")}</p>}
          <Button quiet danger disabled={isResuming} onClick={() => void useAppStore.getState().reviewAbort(sessionId)}>
            {t("writing.review.escalate.abort")}
          </Button>
          <Button primary disabled={isResuming || !isDecided} onClick={submit}>
            {t("writing.review.escalate.submit")}
            {t("writing.review.escalate.submitCounts", { accept: accepted, revise: revised })}
          </Button>
        </footer>
      </div>
    </section>
  );
}
