import type { ChainRunState } from "../agent-panel/records";
import type { AppState } from "../store/app-store";
import { waitsForReview } from "../store/chapter-review/waits-for-review";
import { sameProjectPath } from "../store/project/project-paths";
import { chapterNumber, chapterOfRun, draftTitleOfRun } from "./observed-run";

export interface ChainChip {
  sessionId: string;
  status: ChainRunState["status"];
  awaitingReview: boolean;
  /** Null until the story has the run's chapter. */
  chapterNumber: number | null;
  draftTitle: string | undefined;
  updatedAt: number;
}

interface ChipsInput
  extends Pick<AppState, "chainRunBySession" | "pausedReviewBySession" | "reviewResumingBySession" | "novelChapters"> {
  projectPath: string | undefined;
  /** The conversations that offer a written chapter. */
  offering: readonly string[];
  sessionProjects: (sessionId: string) => string | undefined;
}

const STATUSES: readonly string[] = ["running", "paused", "completed", "error", "aborted"];

/** A run has done its work only once its text stands in the manuscript. */
export const shownStatus = (
  { sessionId, status }: Pick<ChainRunState, "sessionId" | "status">,
  offering: readonly string[],
): ChainRunState["status"] => (status === "completed" && offering.includes(sessionId) ? "paused" : status);

/** The chapter runs of the open project, the one that changed last first. */
export function projectChainChips(input: ChipsInput): ChainChip[] {
  const { projectPath, offering, sessionProjects, chainRunBySession } = input;
  if (!projectPath) return [];
  const chips = Object.entries(chainRunBySession).flatMap(([sessionId, run]) => {
    if (!run || !sameProjectPath(sessionProjects(sessionId), projectPath)) return [];
    const chapter = chapterOfRun(input, sessionId);
    return {
      sessionId,
      status: STATUSES.includes(run.status) ? shownStatus(run, offering) : "running",
      awaitingReview: waitsForReview(input, sessionId),
      chapterNumber: chapter ? chapterNumber(chapter) : null,
      draftTitle: draftTitleOfRun(input, sessionId),
      updatedAt: run.updatedAt,
    };
  });
  return chips.sort((a, b) => b.updatedAt - a.updatedAt);
}
