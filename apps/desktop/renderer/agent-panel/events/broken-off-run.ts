import { CHAIN_RUN_SENTINEL_NODE_ID, type ChainEvent, errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { stillOpen } from "../../store/project/still-open";
import { handleAgentStreamEvent } from "./apply-event";

const STOPPED: ChainEvent = {
  type: "chain-node-done",
  data: { nodeId: CHAIN_RUN_SENTINEL_NODE_ID, status: "aborted" },
};

/** A chapter that was being written when the program ended looks as if its run had been stopped. */
export async function showBrokenOffRun(store: AppStore): Promise<void> {
  const { path: projectPath = "" } = store.getState().currentProject ?? {};
  const isStillOpen = stillOpen(store.getState);
  try {
    const run = await store.desktop.findBrokenOffRun(projectPath);
    // The window may have followed the run itself, or another one by now.
    if (!run || !isStillOpen() || store.getState().chainRunBySession[run.sessionId]) return;
    const { sessionId, told } = run;
    const last = told.at(-1);
    const isEnded = last?.type === "chain-node-done" && ["error", "aborted"].includes(last.data.status);
    const events = isEnded ? told : [...told, STOPPED];
    for (const event of events) handleAgentStreamEvent(store, { ...event, sessionId, projectPath });
  } catch (error) {
    console.warn("[agent-events] a chapter run that was broken off is not shown:", errorMessage(error));
  }
}
