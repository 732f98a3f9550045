import { isFilledText, recordOf } from "@tessary/shared-contracts";
import type { AppState } from "../store/app-store";
import { sameProjectPath } from "../store/project/project-paths";

/** A written chapter that the author has not decided on yet, by the conversation that offers it. */
export interface ChapterCandidateEnvelope {
  sessionId: string;
  chapterId: string | null;
  /** The observed run wrote it. */
  chainMatched: boolean;
}

interface CandidatesInput extends Pick<AppState, "pendingPatchBySession"> {
  sessionProjects: (sessionId: string) => string | undefined;
  projectPath: string | undefined;
  observedSessionId: string | null;
}

/** Those of the open project, the observed run's first. */
export function projectChapterCandidateEnvelopes({
  pendingPatchBySession,
  sessionProjects,
  projectPath,
  observedSessionId,
}: CandidatesInput): ChapterCandidateEnvelope[] {
  const envelopes = Object.entries(pendingPatchBySession).flatMap(([sessionId, entry]) => {
    if (!entry || !sameProjectPath(sessionProjects(sessionId), projectPath)) return [];
    const { runId, patches } = entry.patch;
    const candidate = patches.find(({ field }) => field === "chapter_candidate");
    if (!candidate) return [];
    const chapterId = recordOf(candidate.data)?.chapterId;
    const chainMatched = observedSessionId !== null && [sessionId, runId].includes(observedSessionId);
    return { sessionId, chapterId: isFilledText(chapterId) ? chapterId : null, chainMatched };
  });
  return envelopes.sort((a, b) => Number(b.chainMatched) - Number(a.chainMatched));
}
