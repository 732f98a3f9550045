import type { AppState } from "../../store/app-store";
import { normalizeProjectPathForCompare } from "../../store/project/project-paths";
import type { ChainRunState } from "../records";

/** The chapter run that the conversation in view shows: its own, else the one that works in the open project. */
export function chosenChainRun({
  agentSessionId,
  chainRunBySession,
  chainRunAnchorByProject,
  currentProject,
}: Pick<AppState, "agentSessionId" | "chainRunBySession" | "chainRunAnchorByProject" | "currentProject">):
  | ChainRunState
  | undefined {
  const unfinished = (sessionId: string | null | undefined) => {
    const run = sessionId ? chainRunBySession[sessionId] : undefined;
    return run?.status === "completed" ? undefined : run;
  };
  const anchor = currentProject && chainRunAnchorByProject[normalizeProjectPathForCompare(currentProject.path)];
  return unfinished(agentSessionId) ?? unfinished(anchor);
}
