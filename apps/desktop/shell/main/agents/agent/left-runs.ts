import { setImmediate } from "node:timers/promises";
import { getBgTaskRegistry, updateStatus } from "@tessary/desktop-agent";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { AgentHost } from "./agent-host";

export interface LeftRunsNeeds {
  projectRepository: Pick<ProjectRepository, "listProjects">;
  agentHost: Pick<AgentHost, "getAgentRuntime" | "hasLiveWork">;
  log: Logger;
}

/**
 * Work never goes on after a restart: what the last process left running is marked as ended, in each project by itself.
 * The author may already be at work meanwhile.
 */
export async function reconcileStaleProjectRuns(needs: LeftRunsNeeds): Promise<void> {
  const { projectRepository, log } = needs;
  for (const { path: projectPath } of projectRepository.listProjects()) {
    try {
      getBgTaskRegistry().reconcileInterrupted(projectPath);
    } catch (error) {
      const failed = "projectRunGate: bg-tasks reconciliation failed (non-fatal)";
      log.warn({ err: errorMessage(error), projectPath }, failed);
    }
    try {
      settleSessions(projectPath, needs);
    } catch (error) {
      const failed = "projectRunGate: stale-run reconciliation failed (non-fatal)";
      log.warn({ err: errorMessage(error), projectPath }, failed);
    }
    await setImmediate();
  }
}

function settleSessions(projectPath: string, { agentHost, log }: LeftRunsNeeds): void {
  const runtime = agentHost.getAgentRuntime();
  for (const { id: sessionId, status } of runtime.listSessions(projectPath).sessions) {
    if (status !== "running" || agentHost.hasLiveWork(sessionId)) continue;
    // The list only repeats what the session's own file says.
    if (runtime.getSession(sessionId, projectPath)?.status !== "running") continue;
    updateStatus(sessionId, "idle");
    log.info({ sessionId, projectPath }, "projectRunGate: stale running session reconciled to idle");
  }
}
