import type { AppState } from "../../store/app-store";
import { sameProjectPath } from "../../store/project/project-paths";
import { getSessionProject } from "../events/session-memory";
import { deriveSessionBadge } from "../session-badge";

/** How many conversations beside the one in view are at work or wait for the author. */
export function otherSessionCounts(
  state: AppState,
): Record<"running" | "awaiting_confirm" | "awaiting_review", number> {
  const counts = { running: 0, awaiting_confirm: 0, awaiting_review: 0, idle: 0 };
  for (const { id } of state.agentSessions) {
    if (id !== state.agentSessionId) counts[deriveSessionBadge(state, id)] += 1;
  }
  const { idle: _, ...shown } = counts;
  return shown;
}

/** The conversations beside the one in view whose chapter run has paused in the open project. */
export function pausedChainSessions({ chainRunBySession, agentSessionId, currentProject }: AppState): string[] {
  if (!currentProject) return [];
  return Object.keys(chainRunBySession).filter(
    (id) =>
      id !== agentSessionId &&
      chainRunBySession[id]?.status === "paused" &&
      sameProjectPath(getSessionProject(id), currentProject.path),
  );
}
