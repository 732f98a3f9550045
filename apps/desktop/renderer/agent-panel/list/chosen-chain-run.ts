import type { AppState } from "../../store/app-store";
import { normalizeProjectPathForCompare } from "../../store/project/project-paths";
import type { ChainRunState } from "../records";

/**
 * The chapter run that the conversation in view shows: its own, else that of another conversation which works in the open
 * project or waits there.
 */
export function chosenChainRun({
  agentSessionId,
  chainRunBySession,
  chainRunAnchorByProject,
  currentProject,
}: Pick<AppState, "agentSessionId" | "chainRunBySession" | "chainRunAnchorByProject" | "currentProject">):
  | ChainRunState
  | undefined {
  const own = agentSessionId ? chainRunBySession[agentSessionId] : undefined;
  if (own && own.status !== "completed") return own;
  const anchor = currentProject && chainRunAnchorByProject[normalizeProjectPathForCompare(currentProject.path)];
  const other = anchor ? chainRunBySession[anchor] : undefined;
  return other?.status === "running" || other?.status === "paused" ? other : undefined;
}
