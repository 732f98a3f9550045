/*
 * Hands an escalated run to an adjudicator when the session's policy is auto-trust, and carries
 * out the decision. The chain is resumed from its snapshot, or redone from the writer with the
 * adjudicator's analysis as feedback. A returned action tells the caller that a decision was
 * reached and carried through; if adjudication yields nothing or the resumed run throws, the
 * former summary comes back without one.
 */
import { type ChainRunOptions, type ChainRunSummary, dispatchAdjudicator } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { type ChapterRun, runChain } from "./chapter-run";

export interface TrustedEscalation {
  summary: ChainRunSummary;
  /** Nothing when the decision stays with the author. */
  action?: "accept" | "revise";
}

const WRITER = "draft-writer-agent";

/** In a session that may go on alone, an adjudicator decides what the run could not. */
export async function handleEscalateAutoTrust(
  log: Logger,
  run: ChapterRun,
  summary: ChainRunSummary,
): Promise<TrustedEscalation> {
  const { runtime, sessionId, brief, policy, stop, tag } = run;
  if (policy?.escalateMode !== "auto-trust") return { summary };
  const caller = { sessionId, abort: stop, skillExecutor: runtime };
  const adjudication = await dispatchAdjudicator(summary, brief, caller);
  if (!adjudication) {
    log.warn({ tag, sessionId }, "escalation without an adjudication stays with the author");
    return { summary };
  }
  const { recommendation: action, recommendationReason: reason, analysis: feedback } = adjudication;
  log.info({ tag, sessionId, action, reason }, "escalation adjudicated");
  // The run has gone on past its escalation already.
  if (action === "accept" && summary.status !== "paused") return { summary, action };

  // Both ways start from the stored snapshot, which must still exist here. A revision names the
  // writer twice: as the point to redo from and as the node that gets the feedback.
  const goOn: Pick<ChainRunOptions, "resume" | "redo"> =
    action === "accept"
      ? { resume: { fromSnapshot: true } }
      : { resume: { fromSnapshot: true, redoFrom: WRITER }, redo: { nodeId: WRITER, feedback } };
  try {
    return { summary: await runChain(run, {}, goOn), action };
  } catch (error) {
    log.warn({ tag, sessionId, action, err: errorMessage(error) }, "adjudicated run failed; the author decides");
    return { summary };
  }
}
