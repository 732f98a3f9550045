import { errorMessage } from "@tessary/shared-contracts";
import { agentRequests } from "../../store/agent/agent-requests";
import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import type { AppStore } from "../../store/app-store";
import { stillOpen } from "../../store/project/still-open";
import { type BridgeConsentAsk, parseAgyBridgeConsentError } from "../bridge-consent";
import { adoptStoredMessages } from "./adopt-stored-messages";
import { finalizeChainRun } from "./chain-run";
import { finalizeChainTimeline } from "./chain-timeline";
import { type EventPlace, isInView } from "./event-place";
import { changeEntry } from "./session-entry";
import { purgeSessionStreams } from "./stream-buffers";

const CONSENT_ERRORS: Record<BridgeConsentAsk["state"], string> = {
  conflict: "agent.bridgeConsentConflict",
  declined: "agent.bridgeConsentDeclined",
  "missing-consent": "agent.bridgeConsentNeeded",
};

export function applyDone(place: EventPlace): void {
  const { store, sessionId } = place;
  // A stop or an error that was told before says more than this.
  changeEntry(store, "runOutcomeBySession", sessionId, (outcome) => outcome ?? "ok");
  purgeSessionStreams(place);
  if (!isReviewResuming(store, sessionId)) endRun(store, sessionId, "idle");
  if (!isInView(place)) return;
  store.setState({ activeSessionRunning: false });
  void readStoredMessages(store, sessionId);
}

export function applyError(place: EventPlace, { message }: { message: string }): void {
  const { store, sessionId } = place;
  changeEntry(store, "runOutcomeBySession", sessionId, () => "error");
  purgeSessionStreams(place);
  endRun(store, sessionId, "error");

  const ask = parseAgyBridgeConsentError(message);
  if (ask && ask.state !== "declined") {
    useAgyBridgeStore.getState().openAsk({ state: ask.state, conflicts: ask.conflicts });
  }
  if (!isInView(place)) return;
  store.setState({ agentError: ask ? CONSENT_ERRORS[ask.state] : message, activeSessionRunning: false });
  // What a broken answer had said is stored with the conversation.
  void readStoredMessages(store, sessionId);
}

function endRun(store: AppStore, sessionId: string, phase: "idle" | "error"): void {
  finalizeChainRun(store, sessionId, phase === "error" ? "error" : "aborted");
  finalizeChainTimeline(store, sessionId);
  store.getState().setAgentRunState(sessionId, { phase, activity: undefined });
}

/** The author has answered a paused review, and the chapter run is about to go on. */
function isReviewResuming(store: AppStore, sessionId: string): boolean {
  const { reviewResumingBySession, pausedReviewBySession, escalateFindingsBySession } = store.getState();
  const hasReview = pausedReviewBySession[sessionId] || escalateFindingsBySession[sessionId];
  return !!reviewResumingBySession[sessionId] && !!hasReview;
}

/** Brings in what no event told, such as the model that answered. */
export async function readStoredMessages(store: AppStore, sessionId: string): Promise<void> {
  const { currentProject, agentMessages: shown } = store.getState();
  const isStillOpen = stillOpen(store.getState);
  try {
    const session = await agentRequests(store.desktop).fetchAgentSession(sessionId, currentProject?.path ?? "");
    const { agentSessionId, agentMessages } = store.getState();
    // A message that has come since belongs to the next run, which the answer does not know.
    const isCurrent = agentSessionId === sessionId && isStillOpen() && agentMessages.at(-1)?.id === shown.at(-1)?.id;
    if (!session || !isCurrent) return;
    store.setState({
      agentSummarizedThrough: session.contextState?.compactedThrough,
      ...(session.messages.length > agentMessages.length && {
        agentMessages: adoptStoredMessages(agentMessages, session.messages),
      }),
    });
  } catch (error) {
    console.warn("[agent-events] the conversation could not be read again:", errorMessage(error));
  }
}
