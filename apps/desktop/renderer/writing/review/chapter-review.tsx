/*
 * Shows the pause of a chapter run together with the decisions it allows. The panel picks the
 * session and its paused review from the store, and the inner component chooses one body: a
 * suspension, the draft, the plan, the guard's report or a plain hint. The decision buttons below
 * are chosen separately, by whether the pause is a guarded one. Apart from the store, the only
 * state is the pause at which the author went back to the draft.
 */
import { chapterBriefSchema } from "@tessary/shared-contracts";
import { useState } from "react";
import type { PausedReview } from "../../agent-panel/records";
import { Badge } from "../../kit/badge";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { RichTextEditor } from "../../rich-text/rich-text-editor";
import { formatCount } from "../../shell/format-count";
import { useAppStore } from "../../store/use-app-store";
import { ArtifactCard } from "../timeline/artifact-card";
import { countChars } from "../timeline/run-times";
import type { ChapterReviewPanelProps } from "./card-props";
import { GuardReport } from "./guard-review";
import { PassageRevision } from "./passage-revision";
import { GuardDecisions, PauseDecisions } from "./pause-decisions";
import card from "./review-card.module.css";
import { SuspensionCard } from "./suspension";
import { useReviewState } from "./use-review-state";

/** Every pause of a chapter run but the last: what it is about, and what the author can do. */
export function ChapterReviewPanel({ sessionId }: ChapterReviewPanelProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // A session passed in wins over the conversation in view.
  const reviewed = useAppStore((state) => sessionId ?? state.agentSessionId);
  const review = useAppStore((state) => (reviewed ? state.pausedReviewBySession[reviewed] : undefined));
  // The final stage is left out here because this panel covers every pause but that one.
  if (!reviewed || !review || review.stage === "final") return null;
  // The key gives another session a fresh component, so the rewording state does not carry over.
  return <ChapterReview key={reviewed} sessionId={reviewed} review={review} t={t} />;
}

interface ChapterReviewProps {
  sessionId: string;
  review: PausedReview;
  t: Lookup;
}

/**
 * Stages not listed here get the label of a verdict.
 */
const STAGE_LABELS: ReadonlyMap<string, string> = new Map([
  ["draft", "writing.review.pauseKind.draft"],
  ["brief", "writing.review.pauseKind.brief"],
  ["revision-guard", "agent.reviewStageRevisionGuard"],
]);

function ChapterReview({ sessionId, review, t }: ChapterReviewProps) {
  const { inFlight, isCompiling } = useReviewState(sessionId);
  /** The guarded pause at which the author went back to the draft, for another instruction. */
  const [rewordedAt, setRewordedAt] = useState<PausedReview>();
  const { stage, researchSuspension, revisionGuard } = review;
  // A suspension goes before the stage: a suspended run at the guard stage gets the ordinary pause
  // decisions, not those of the guard.
  const isGuarded = !researchSuspension && stage === "revision-guard";
  // Compares the pause object itself, not a flag. When the store holds a new pause object, this
  // turns false by itself and the new report is shown, with no effect needed to reset it.
  const isRewording = isGuarded && rewordedAt === review;
  // At a guarded pause the draft appears when the author is rewording, or when there is no report
  // to show. In the second case the passage revision stays hidden, since it asks for the draft
  // stage or for rewording.
  const showsDraft = !researchSuspension && (stage === "draft" || isRewording || (isGuarded && !revisionGuard));
  // Worked out for every stage, because the passage revision takes the plan as context beside a
  // draft too.
  const brief = briefText(review);

  return (
    <section className={card.card} aria-label={t("agent.reviewTitle")} data-stage={stage}>
      <header>
        <h2>{t("agent.reviewTitle")}</h2>
        <Badge>{t(STAGE_LABELS.get(stage) ?? "agent.reviewStageVerdict")}</Badge>
        {inFlight && <span role="status">{t(isCompiling ? "agent.intentCompiling" : "agent.reviewResuming")}</span>}
      </header>
      {researchSuspension ? (
        <SuspensionCard suspension={researchSuspension} t={t} />
      ) : showsDraft ? (
        <DraftView sessionId={sessionId} draft={review.draftContent ?? ""} t={t} />
      ) : stage === "brief" ? (
        <BriefView plan={review.briefContent} text={brief} t={t} />
      ) : isGuarded && revisionGuard ? (
        <GuardReport report={revisionGuard} t={t} />
      ) : (
        <p className={card.hint}>{t("agent.reviewVerdictHint")}</p>
      )}
      <div className={card.decisions}>
        {showsDraft && (stage === "draft" || isRewording) && (
          <PassageRevision sessionId={sessionId} draft={review.draftContent ?? ""} chapterContext={brief} t={t} />
        )}
        {isGuarded ? (
          <GuardDecisions
            sessionId={sessionId}
            isRewording={isRewording}
            onReword={() => setRewordedAt(isRewording ? undefined : review)}
            t={t}
          />
        ) : (
          <PauseDecisions sessionId={sessionId} review={review} t={t} />
        )}
      </div>
    </section>
  );
}

interface DraftViewProps {
  sessionId: string;
  draft: string;
  t: Lookup;
}

/**
 * A read-only view that still reports the selection to the store under this session; no selection
 * is stored as null.
 */
function DraftView({ sessionId, draft, t }: DraftViewProps) {
  if (!draft) return <p className={card.hint}>{t("agent.reviewEmpty")}</p>;
  return (
    <div className={card.draft}>
      <RichTextEditor
        label={t("agent.reviewTitle")}
        content={draft}
        format="markdown"
        editable={false}
        disableFind
        onSelectionChange={(selection) => useAppStore.getState().setReviewSelection(sessionId, selection ?? null)}
      />
      <p className={card.count}>{t("agent.reviewWordCount", { count: formatCount(countChars(draft)) })}</p>
    </div>
  );
}

function BriefView({ plan, text, t }: { plan: unknown; text: string; t: Lookup }) {
  if (!text) return <p className={card.hint}>{t("agent.reviewEmpty")}</p>;
  // safeParse does not throw. A plan that does not fit the schema, a plain string among them,
  // leaves the data undefined and is shown as text below.
  const { data: brief } = chapterBriefSchema.safeParse(plan);
  if (brief) return <ArtifactCard summary={{ kind: "brief-card", brief }} t={t} />;
  return <pre className={card.brief}>{text}</pre>;
}

/**
 * Strings pass through unchanged, a missing plan becomes an empty string that the views treat as
 * nothing to show, and other values become indented JSON.
 */
function briefText({ briefContent }: PausedReview): string {
  if (typeof briefContent === "string") return briefContent;
  return briefContent === undefined || briefContent === null ? "" : JSON.stringify(briefContent, null, 2);
}
