import { CHAIN_RUN_SENTINEL_NODE_ID, type ChainEvent, errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { shownPause } from "../../store/chapter-review/resume-run";
import { withWrittenChapter } from "../../store/chapter-review/written-chapter";
import { stillOpen } from "../../store/project/still-open";
import { handleAgentStreamEvent } from "./apply-event";
import { changeEntry } from "./session-entry";

const STOPPED: ChainEvent = {
  type: "chain-node-done",
  data: { nodeId: CHAIN_RUN_SENTINEL_NODE_ID, status: "aborted" },
};

/**
 * Shows the chapter run that was under way when the program ended: it waits for the author again, or looks as if it had been
 * stopped.
 */
export async function showLastRun(store: AppStore): Promise<void> {
  const { path: projectPath } = store.getState().currentProject ?? {};
  if (!projectPath) return;
  const isStillOpen = stillOpen(store.getState);
  try {
    const run = await store.desktop.takeUpLastRun(projectPath);
    // The window may have followed the run itself, or another one by now.
    if (!run || !isStillOpen() || store.getState().chainRunBySession[run.sessionId]) return;
    const { sessionId, told, pause, chapterId } = run;
    const last = told.at(-1);
    const isEnded = last?.type === "chain-node-done" && ["error", "aborted"].includes(last.data.status);
    const events = isEnded || pause ? told : [...told, STOPPED];
    for (const event of events) handleAgentStreamEvent(store, { ...event, sessionId, projectPath });
    const written = { chapterId, draftTitle: pause?.draftTitle };
    store.setState(({ chainRunBySession }) => ({
      chainRunBySession: withWrittenChapter(chainRunBySession, sessionId, written),
    }));
    if (!pause) return;
    const { review, findings } = shownPause(pause, chapterId === undefined ? undefined : { chapterId });
    store.getState().setPausedReview(sessionId, review);
    if (findings) changeEntry(store, "escalateFindingsBySession", sessionId, () => findings);
  } catch (error) {
    console.warn("[agent-events] the last chapter run is not shown:", errorMessage(error));
  }
}
