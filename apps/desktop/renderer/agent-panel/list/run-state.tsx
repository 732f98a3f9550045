/*
 * Assembles what stands under the message list from the props and from store entries kept by
 * session. The chapter run and the notices may appear at any time, the active model only while an
 * answer is being made. Retry is one shared callback, handed to the run card and the error and
 * also used by a button of its own. Resuming a paused run goes through the desktop interface
 * instead, and only its refusals are reported from here.
 */
import { errorMessage } from "@tessary/shared-contracts";
import { useEffect, useState } from "react";
import { Button } from "../../kit/button";
import { Dots } from "../../kit/dots";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { showBusyToast } from "../../store/agent/busy-toast";
import { tellAuthor } from "../../store/tell-author";
import { useAppStore } from "../../store/use-app-store";
import { lastHeardOf } from "../events/session-memory";
import { STREAM_STALL_MS } from "../events/stream-buffers";
import { modelDisplayName } from "../labels/model-label";
import { StalledLine } from "../message/stalled-line";
import { openChapterReview } from "../patch-review/open-chapter-review";
import { EMPTY_BRIDGE_NOTICES, EMPTY_NOTICES } from "../records";
import { parseChainBusyError } from "../run-busy";
import { ChainRunCard } from "./chain-run-card";
import { chosenChainRun } from "./chosen-chain-run";
import { BridgeNoticeStrip, ModelFallbackNoticeStrip } from "./notice-strips";
import { sendLastAgain } from "./retry";
import { RunError } from "./run-error";
import styles from "./run-state.module.css";

/**
 * The first two flags overlap: either one counts as generating, but the waiting dots need loading
 * without streaming, so they go once text arrives.
 */
interface RunStateProps {
  loading: boolean;
  /** An answer is being written. */
  isStreaming: boolean;
  /**
   * An error replaces the separate retry button, because RunError gets the same callback and shows
   * its own.
   */
  error: string | null;
  /** When the author said what can be sent again. */
  requestedAt: number | undefined;
  /** Nothing has come of the author's last message. */
  isUnanswered: boolean;
}

/** What stands below the messages: the chapter run, what happened on the way, who answers, and what went wrong. */
export function RunState({ loading, isStreaming, error, requestedAt, isUnanswered }: RunStateProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Compared with undefined and not by truthiness, so a time of 0 still allows a retry.
  const retry = requestedAt !== undefined ? () => void sendLastAgain(useAppStore) : undefined;
  const isGenerating = loading || isStreaming;
  return (
    <>
      <ProjectChainRun onRetry={retry} requestedAt={requestedAt} />
      <RunNotices isGenerating={isGenerating} />
      {isGenerating && (
        <div className={styles.now}>
          <ActiveModel />
          {loading && !isStreaming && <Waiting t={t} />}
        </div>
      )}
      {error && <RunError error={error} onRetry={retry} t={t} />}
      {!error && !isGenerating && isUnanswered && retry && (
        <div>
          <Button small icon="refresh" onClick={retry}>
            {t("agent.retry")}
          </Button>
        </div>
      )}
    </>
  );
}

/** Until the answer begins, and while tools work. A run that has been silent for long says so. */
function Waiting({ t }: { t: Lookup }) {
  const sessionId = useAppStore((state) => state.agentSessionId) ?? "";
  const [isSilent, setSilent] = useState(false);
  // Looks once a second how long the session has been quiet, so the stalled line comes at most
  // about a second late and goes again after new events. A change of session clears the timer and
  // starts another with its own starting time.
  useEffect(() => {
    // Stands in for the last event while nothing has been heard of this session; without it there
    // would be no moment to count the silence from.
    const shownSince = Date.now();
    const timer = setInterval(
      () => setSilent(Date.now() - (lastHeardOf(sessionId) ?? shownSince) >= STREAM_STALL_MS),
      1000,
    );
    return () => clearInterval(timer);
  }, [sessionId]);
  return (
    <>
      <Dots label={t("agent.generating")} />
      {isSilent && <StalledLine t={t} />}
    </>
  );
}

/**
 * The retry callback is required here but may be undefined, so the parent has to pass its decision
 * on explicitly.
 */
interface ProjectChainRunProps extends Pick<RunStateProps, "requestedAt"> {
  onRetry: (() => void) | undefined;
}

function ProjectChainRun({ onRetry, requestedAt = 0 }: ProjectChainRunProps) {
  // The chosen run may belong to another conversation than the one in view, so everything below
  // goes by run.sessionId and not by agentSessionId.
  const run = useAppStore(chosenChainRun);
  // There is something to look at first, here or in another conversation.
  const isDecidedThere = useAppStore(
    ({ agentSessionId, escalateFindingsBySession }) =>
      run?.sessionId !== agentSessionId || !!(run && escalateFindingsBySession[run.sessionId]),
  );
  // True while a paused review is stored for the run's session. It later takes the resume action
  // off the card.
  const awaitsReview = useAppStore(({ pausedReviewBySession }) => !!run && !!pausedReviewBySession[run.sessionId]);
  if (!run) return null;
  const { sessionId } = run;
  // Both conditions are needed: a run of another conversation, or one with escalated findings,
  // gets the review card only while paused. In any other status it falls through to the ordinary
  // card below.
  if (isDecidedThere && run.status === "paused")
    return <ChainRunCard run={run} onReview={() => openChapterReview(sessionId)} />;
  // By now the author may have asked for something else.
  const isAskedFor = run.updatedAt >= requestedAt;
  // A run updated at 100 gets no retry when the last request was made at 200, since the retry
  // would resend that later request; one updated at 300 does. Without a request the default of 0
  // lets the comparison pass, but then onRetry is undefined anyway.
  return (
    <ChainRunCard
      run={run}
      onRetry={isAskedFor ? onRetry : undefined}
      onResume={awaitsReview ? undefined : () => void resumeChain(sessionId)}
    />
  );
}

/** The card follows the run's own events: here only a refusal has something to say. */
async function resumeChain(sessionId: string): Promise<void> {
  // Read at the moment of the click, so the call carries the project that is open then; with none
  // open nothing is sent.
  const { currentProject } = useAppStore.getState();
  if (!currentProject) return;
  const tell = (reason: string) => tellAuthor(useAppStore, "error", "agent.chainResumeFailed", { reason });
  try {
    const answer = await useAppStore.desktop.resumeChapterChain({
      projectPath: currentProject.path,
      sessionId,
      action: "continue",
    });
    // A refusal can arrive in two ways: as an answer with status "error", handled here, or as a
    // rejected call, handled in the catch. Any other status ends quietly.
    if (answer.status !== "error") return;
    // A busy project gets its own toast with the holder's details. Other errors are joined into
    // one reason, so ["a", "b"] is told as "a; b".
    const busy = parseChainBusyError(answer.errors);
    if (busy) showBusyToast(useAppStore.getState, busy);
    else tell((answer.errors ?? []).join("; "));
  } catch (error) {
    tell(errorMessage(error));
  }
}

function RunNotices({ isGenerating }: { isGenerating: boolean }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessionId = useAppStore((state) => state.agentSessionId) ?? "";
  // The fallback is a shared constant because a new [] made in the selector would be a different
  // value at each read and would look like a change.
  const fallbacks = useAppStore((state) => state.modelFallbackNotices[sessionId] ?? EMPTY_NOTICES);
  const bridge = useAppStore((state) => state.bridgeNoticesBySession[sessionId] ?? EMPTY_BRIDGE_NOTICES);
  // An "ok" outcome counts only when nothing is being generated, so the settled line never stands
  // beside an answer in progress. When false, it is turned into undefined for data-settled, which
  // leaves the attribute out; React would write false as "false".
  const hasSucceeded = useAppStore((state) => state.runOutcomeBySession[sessionId] === "ok") && !isGenerating;
  const modelConfig = useAppStore((state) => state.modelConfig);
  return (
    <>
      {fallbacks.length > 0 && (
        <div className={styles.notices}>
          {fallbacks.map((notice) => (
            <ModelFallbackNoticeStrip key={notice.id} notice={notice} t={t} modelConfig={modelConfig} />
          ))}
        </div>
      )}
      {bridge.length > 0 && (
        <div className={styles.notices} data-settled={hasSucceeded || undefined}>
          {bridge.map((notice) => (
            <BridgeNoticeStrip key={notice.id} notice={notice} t={t} />
          ))}
          {hasSucceeded && (
            <p className={styles.outcome}>
              <Icon name="check_circle" small />
              {t("agent.bridgeNoticeTurnSettledOk")}
            </p>
          )}
        </div>
      )}
    </>
  );
}

/** Who answers: the model that the run has told of, else the one that is set for conversations. */
function ActiveModel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const active = useAppStore((state) => state.activeModelBySession[state.agentSessionId ?? ""]);
  const modelConfig = useAppStore((state) => state.modelConfig);
  const dialogue = modelConfig.taskModels?.dialogue;
  // The model set for conversations counts only with both a key and a model id. If either is
  // missing and the run has named no model, the label falls back to the automatic choice.
  const model = active ?? (dialogue?.keyId && dialogue.modelId ? dialogue : undefined);
  return (
    <p className={styles.model}>
      <Icon name="neurology" small />
      {t("agent.currentModel")}
      <span>{model ? modelDisplayName(modelConfig, model) : t("agent.modelAuto")}</span>
    </p>
  );
}
