import type { AppStore } from "../../store/app-store";
import { sameProjectPath } from "../../store/project/project-paths";

/** The conversation that an event belongs to. */
export interface EventPlace {
  store: AppStore;
  sessionId: string;
  /** As the main process knows it. */
  projectPath?: string;
}

/** Whether the author sees the conversation now. */
export function isInView({ store, sessionId, projectPath }: EventPlace): boolean {
  const { agentSessionId, currentProject } = store.getState();
  return agentSessionId === sessionId && (!projectPath || sameProjectPath(projectPath, currentProject?.path));
}

/** Marks the conversation as at work. What it works at stays as it was told last. */
export function markRunning({ store, sessionId, projectPath }: EventPlace): void {
  const { agentRunStates, setAgentRunState } = store.getState();
  if (agentRunStates[sessionId]?.phase === "running") return;
  setAgentRunState(sessionId, { phase: "running", ...(projectPath && { projectPath }) });
}
