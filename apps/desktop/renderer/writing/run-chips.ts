import type { ChainRunState } from "../agent-panel/records";
import type { AppState } from "../store/app-store";
import { sameProjectPath } from "../store/project/project-paths";
import { chapterNumber, chapterOfReview, waitsForReview } from "./observed-run";

export interface ChainChip {
  sessionId: string;
  status: ChainRunState["status"];
  awaitingReview: boolean;
  /** Only a run that waits for review tells its chapter. */
  chapterNumber: number | null;
  updatedAt: number;
}

interface ChipsInput
  extends Pick<AppState, "chainRunBySession" | "pausedReviewBySession" | "reviewResumingBySession" | "novelChapters"> {
  projectPath: string | undefined;
  sessionProjects: (sessionId: string) => string | undefined;
}

const STATUSES: readonly string[] = ["running", "paused", "completed", "error", "aborted"];

/** The chapter runs of the open project, the one that changed last first. */
export function projectChainChips(input: ChipsInput): ChainChip[] {
  const { projectPath, sessionProjects, chainRunBySession, pausedReviewBySession, novelChapters } = input;
  if (!projectPath) return [];
  const chips = Object.entries(chainRunBySession).flatMap(([sessionId, run]) => {
    if (!run || !sameProjectPath(sessionProjects(sessionId), projectPath)) return [];
    const chapter = chapterOfReview(pausedReviewBySession[sessionId], novelChapters);
    return {
      sessionId,
      status: STATUSES.includes(run.status) ? run.status : "running",
      awaitingReview: waitsForReview(input, sessionId),
      chapterNumber: chapter ? chapterNumber(chapter) : null,
      updatedAt: run.updatedAt,
    };
  });
  return chips.sort((a, b) => b.updatedAt - a.updatedAt);
}
