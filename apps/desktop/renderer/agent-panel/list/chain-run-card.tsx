/*
 * Renders the state of a chapter run: a header by status, the row of steps, a line on a change of
 * model, and then the prose so far or a line that says what is going on. All of it follows from
 * the run passed in; the only things held here are references to elements, used to scroll the
 * steps. The streamed text goes through extractChainDraftView first, so the author reads prose and
 * not the JSON around it. A paused run has no body, only a button if there is a handler for one.
 */
import { CHAIN_NODE_ORDER } from "@tessary/shared-contracts";
import { useEffect, useMemo, useRef } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { classNames } from "../../kit/class-names";
import { Dots } from "../../kit/dots";
import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { useI18n } from "../../locales/use-i18n";
import { GrowingMarkdown } from "../../markdown/growing-markdown";
import { useAppStore } from "../../store/use-app-store";
import { modelDisplayName } from "../labels/model-label";
import { nodeDisplayName } from "../labels/node-label";
import type { ChainRunState } from "../records";
import { extractChainDraftView } from "./chain-draft";
import styles from "./chain-run-card.module.css";

interface ChainRunCardProps {
  run: ChainRunState;
  /**
   * Offered once the run is aborted or has failed; without it there is no button.
   */
  onRetry?: () => void;
  /**
   * For a paused run, and used only when onReview is missing, which takes both the press and the
   * label.
   */
  onResume?: () => void;
  /** Leads to what the author has to decide, for a run of another conversation. */
  onReview?: () => void;
}

/** A chapter run: its steps, and the prose as it is written. Paused, it is small: the draft is reviewed elsewhere. */
export function ChainRunCard({ run, onRetry, onResume, onReview }: ChainRunCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isPaused = run.status === "paused";
  return (
    <section className={styles.card} data-status={run.status}>
      <header>
        <Icon name="account_tree" small />
        <b>{t("agent.chainRunTitle")}</b>
        {run.status === "aborted" && <Badge tone="warning">{t("agent.chainInterrupted")}</Badge>}
        {run.status === "error" && <Badge tone="danger">{t("agent.chainFailed")}</Badge>}
        {run.status === "running" && <Dots label={t("agent.generating")} />}
      </header>
      <ChainSteps run={run} t={t} />
      {run.modelSwitch && <ModelSwitchLine modelSwitch={run.modelSwitch} t={t} />}
      {!isPaused && <ChainBody run={run} t={t} onRetry={onRetry} />}
      {isPaused && (onResume || onReview) && (
        <footer>
          <Button small onClick={onReview ?? onResume}>
            {t(onReview ? "agent.reviewPendingJump" : "agent.chainResume")}
          </Button>
        </footer>
      )}
    </section>
  );
}

/** The known nodes in their order, then whatever else has reported. */
export const chainSteps = ({
  completedNodes,
  currentNodeId,
  errorNodeId,
}: Pick<ChainRunState, "completedNodes" | "currentNodeId" | "errorNodeId">): string[] => [
  ...new Set([...CHAIN_NODE_ORDER, ...completedNodes, currentNodeId, errorNodeId].filter((id) => id !== null)),
];

function ChainSteps({ run, t }: { run: ChainRunState; t: Lookup }) {
  // Taken apart so that the memo below depends on these three fields and not on the run object. A
  // new run object that differs only in its streamed text then leaves the steps as they are.
  const { completedNodes, currentNodeId, errorNodeId } = run;
  const steps = useMemo(
    () => chainSteps({ completedNodes, currentNodeId, errorNodeId }),
    [completedNodes, currentNodeId, errorNodeId],
  );
  const list = useRef<HTMLOListElement>(null);
  const marked = useRef<HTMLLIElement>(null);
  // A failed node comes before the current one. With neither, no step takes the marked reference
  // and the list stays where it was scrolled.
  const place = errorNodeId ?? currentNodeId;
  // The line is longer than the panel is wide: it shows where the run is.
  // biome-ignore lint/correctness/useExhaustiveDependencies: place says when
  useEffect(() => {
    if (!list.current || !marked.current) return;
    const { offsetLeft, offsetWidth } = marked.current;
    // Brings the middle of the step to the middle of the list: a step at 500 that is 80 wide, in a
    // list 300 wide, gives 500 + 40 - 150 = 390. The browser limits values outside the range, so
    // the first step simply leaves the list at 0. This takes offsetLeft as counted from the list,
    // which needs the list to be the positioned ancestor of its steps.
    list.current.scrollLeft = offsetLeft + offsetWidth / 2 - list.current.clientWidth / 2;
  }, [place]);

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    <ol ref={list} className={styles.steps} tabIndex={0} aria-label={t("agent.chainRunTitle")}>
      {steps.map((id) => {
        const isFailed = id === errorNodeId;
        const isDone = completedNodes.includes(id);
        // A node may be completed while the run still names it as current; then it counts as done
        // and is not marked as the current step.
        const isCurrent = id === currentNodeId && !isDone;
        return (
          <li
            key={id}
            ref={id === place ? marked : undefined}
            aria-current={isCurrent ? "step" : undefined}
            className={classNames(isCurrent && styles.current, isDone && styles.done, isFailed && styles.failed)}
          >
            <i />
            {nodeDisplayName(id, t)}
          </li>
        );
      })}
    </ol>
  );
}

function ModelSwitchLine({ modelSwitch, t }: { modelSwitch: NonNullable<ChainRunState["modelSwitch"]>; t: Lookup }) {
  const config = useAppStore((state) => state.modelConfig);
  const { nodeId, from, to } = modelSwitch;
  const names = {
    node: nodeDisplayName(nodeId, t),
    from: modelDisplayName(config, from),
    to: modelDisplayName(config, to),
  };
  return (
    <p className={styles.switch} role="status">
      <Icon name="swap_horiz" small />
      <span>{t("agent.chainModelSwitch", names)}</span>
    </p>
  );
}

function ChainBody({ run, t, onRetry }: { run: ChainRunState; t: Lookup; onRetry: (() => void) | undefined }) {
  const { status, streaming, streamText, streamNodeId } = run;
  // Paused is not among these, since ChainRunCard leaves out the body for it.
  const hasStopped = status === "aborted" || status === "error";
  // The kind is dropped here. An answer without an envelope appears as it came, and one whose
  // prose has not begun gives an empty draft, as does a run with no streamed text.
  const draft = useMemo(() => extractChainDraftView(streamText ?? "").text, [streamText]);
  // What was written stays in view after an abort or a failure. A run that is neither streaming
  // nor stopped shows the waiting line, even if it still has text from before.
  const showsDraft = draft !== "" && (streaming || hasStopped);
  return (
    <>
      {showsDraft ? (
        <GrowingMarkdown text={draft} isGrowing={streaming} className={styles.draft} />
      ) : (
        <p className={styles.waiting}>
          {placeholderText(run, t)}
          {status === "running" && <Dots label={t("agent.generating")} />}
        </p>
      )}
      {showsDraft && streaming && streamNodeId && (
        <p className={styles.waiting}>{t("agent.chainStreaming", { node: nodeDisplayName(streamNodeId, t) })}</p>
      )}
      {hasStopped && onRetry && (
        <footer>
          <Button small onClick={onRetry}>
            {t("agent.retry")}
          </Button>
        </footer>
      )}
    </>
  );
}

function placeholderText({ status, currentNodeId, errorNodeId }: ChainRunState, t: Lookup): string {
  const last = currentNodeId ?? errorNodeId;
  // Empty only when there is no node to name, and each text that uses it is chosen after a check
  // for one.
  const node = last ? nodeDisplayName(last, t) : "";
  if (status === "aborted" && last) return t("agent.chainInterruptedAt", { node });
  if (status === "error" && last) return t("agent.chainFailedAt", { node });
  return currentNodeId ? t("agent.chainWorking", { node }) : t("agent.chainPreparing");
}
