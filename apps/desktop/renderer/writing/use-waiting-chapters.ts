import { useMemo } from "react";
import { getSessionProject } from "../agent-panel/events/session-memory";
import { useAppStore } from "../store/use-app-store";
import { projectChapterCandidateEnvelopes } from "./chapter-candidates";

function useOffers(projectPath: string | undefined) {
  const pendingPatchBySession = useAppStore((state) => state.pendingPatchBySession);
  return useMemo(() => {
    const input = { pendingPatchBySession, projectPath, sessionProjects: getSessionProject, observedSessionId: null };
    return projectChapterCandidateEnvelopes(input);
  }, [pendingPatchBySession, projectPath]);
}

/** The conversations that offer a written chapter of this project. */
export function useWaitingSessions(projectPath: string | undefined): string[] {
  const offers = useOffers(projectPath);
  return useMemo(() => offers.map(({ sessionId }) => sessionId), [offers]);
}

/** The chapters that wait for the author: those offered, and the one whose run waits. */
export function useWaitingChapters(projectPath: string, ofRun: string | null | undefined): ReadonlySet<string> {
  const offers = useOffers(projectPath);
  return useMemo(() => {
    const ids = [ofRun, ...offers.map(({ chapterId }) => chapterId)];
    return new Set(ids.filter((id) => typeof id === "string"));
  }, [offers, ofRun]);
}
