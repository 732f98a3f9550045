/*
 * Renders the card for a failed run: the node where it stopped, the error lines found in its
 * timeline, a retry hint and a button that copies the diagnostics. What it shows is derived anew
 * from the run and its entries on each render; its own state holds just whether a copy has
 * succeeded. The list and the copied text are built from the same error lines, so both tell the
 * same failure.
 */
import { useState } from "react";
import { nodeDisplayName } from "../../agent-panel/labels/node-label";
import type { ChainRunState, ChainTimelineEntry } from "../../agent-panel/records";
import { Button } from "../../kit/button";
import { Signs } from "../../kit/signs";
import type { Lookup } from "../../locales/translate";
import { useToastStore } from "../../store/toasts";
import { nodeText } from "../timeline/node-summary";
import { BackToChat } from "./back-to-chat";
import styles from "./chain-outcome.module.css";
import { diagnosticText, failedNodeOf, projectOutcomeErrorLines } from "./outcome-rows";

const COPIED_MS = 4000;

interface FailedOutcomeProps {
  sessionId: string;
  run: ChainRunState;
  entries: readonly ChainTimelineEntry[];
  t: Lookup;
}

/** Where a run failed and what it said, ready to be handed on. */
export function FailedOutcome({ sessionId, run, entries, t }: FailedOutcomeProps) {
  const [isCopied, setCopied] = useState(false);
  const errorLines = projectOutcomeErrorLines(entries);
  // Null when the run names neither an error node nor a current one; the card then falls back to
  // the wording for an unknown place.
  const failedNode = failedNodeOf(run);

  async function handleCopyDiagnostics() {
    const { showToast } = useToastStore.getState();
    try {
      // The write can reject, for instance when clipboard access is denied. The catch then returns
      // early, so neither the copied label nor the success toast follows a failed write.
      await navigator.clipboard.writeText(diagnosticText(sessionId, run, errorLines));
    } catch {
      showToast(t("writing.outcome.copyFailed"), "error");
      return;
    }
    setCopied(true);
    showToast(t("writing.outcome.copied"), "success", COPIED_MS);
  }

  return (
    <section className={styles.card} data-outcome="error">
      <h2>
        <i>✗</i>
        {t("writing.outcome.errorTitle")}
      </h2>
      <p>
        {failedNode
          ? t("writing.outcome.errorAt", { node: nodeDisplayName(failedNode, t) })
          : t("writing.outcome.errorAtUnknown")}
      </p>
      {errorLines.length > 0 ? (
        <ul>
          {errorLines.map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a run only adds lines
            <li key={at}>{nodeText(line, t)}</li>
          ))}
        </ul>
      ) : (
        <p>{t("writing.outcome.noErrorDetail")}</p>
      )}
      <p>{t("writing.outcome.retryHint")}</p>
      <footer>
        <BackToChat t={t} />
        <Button onClick={() => void handleCopyDiagnostics()}>
          <Signs>{t(isCopied ? "writing.outcome.copied" : "writing.outcome.copyDiagnostics")}</Signs>
        </Button>
      </footer>
    </section>
  );
}
