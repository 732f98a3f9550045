import { listWaitingChapters, settleWaitingChapters, storeWaitingChapter } from "@tessary/desktop-agent";
import { reviewedDraftSchema } from "@tessary/shared-contracts";
import type { AgentHost } from "../agent/agent-host";

export interface DraftKeepingNeeds {
  agentHost: Pick<AgentHost, "getAgentRuntime">;
}

/**
 * Keeps the draft that the author is reviewing, with their corrections, as a chapter that waits for them. Only the window
 * and the run's memory hold it otherwise, and both end with the application.
 */
export function createDraftKeeping({ agentHost }: DraftKeepingNeeds) {
  return (projectPath: string, draft: unknown): void => {
    const { sessionId, chapterId, text } = reviewedDraftSchema.parse(draft);
    const run = agentHost.getAgentRuntime().getActiveChapterRun(projectPath);
    // What arrives late was decided already, and must not be offered once more.
    if (run?.sessionId !== sessionId || run.isRunning) throw new Error(`No draft waits in the session ${sessionId}`);
    const data = { chapterId, runId: sessionId, candidate: { content: text }, isUnderReview: true };
    storeWaitingChapter(projectPath, { sessionId, createdAt: new Date().toISOString(), data });
  };
}

/** The author has accepted the draft or given it up. */
export function forgetReviewedDraft(projectPath: string, sessionId: string): void {
  const chapterIds = listWaitingChapters(projectPath).flatMap(({ sessionId: offeredBy, data }) =>
    data.isUnderReview && offeredBy === sessionId ? [data.chapterId] : [],
  );
  if (chapterIds.length > 0) settleWaitingChapters(projectPath, chapterIds);
}
