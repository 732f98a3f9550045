import { setTimeout as delay } from "node:timers/promises";
import {
  cancelBgTasksForProject,
  getBgTaskRegistry,
  getDefaultRunStateStore,
  getSession,
  normalizeProjectKey,
} from "@tessary/desktop-agent";
import type { AgentHost } from "../../agents/agent/agent-host";
import type { Logger } from "../../ground/logging/process-logger";

const LONGEST_WAIT_MS = 2000;
const LOOK_EVERY_MS = 50;

/** An agent still at work would write into a project that is being deleted. One that will not end is left behind. */
export async function stopAgents(
  agentHost: Pick<AgentHost, "stopProjectWork">,
  projectPath: string,
  log: Logger,
): Promise<void> {
  const cancelled = cancelBgTasksForProject(projectPath);
  if (cancelled > 0) log.info({ projectPath, cancelled }, "project:delete cascaded bg task cancellation");

  const deadline = Date.now() + LONGEST_WAIT_MS;
  while (true) {
    const runs = runningSessions(projectPath);
    // Each time: a leader that was stopped may go on to report what waited for it.
    for (const sessionId of runs) getDefaultRunStateStore().abortRun(sessionId);
    const sessions = new Set([...runs, ...sessionsOfRunningTasks(projectPath)]).size;
    const stillRunning = sessions + agentHost.stopProjectWork(projectPath);
    if (stillRunning === 0) return;
    if (Date.now() >= deadline) {
      log.warn(
        { projectPath, stillRunning },
        "project:delete: bg tasks not settled within bounded wait → proceeding with deletion (abort signal already sent)",
      );
      return;
    }
    await delay(LOOK_EVERY_MS);
  }
}

/** A chapter that waits for the author would keep the folder's next project from writing any. */
export function forgetPausedChapter({ getAgentRuntime }: Pick<AgentHost, "getAgentRuntime">, projectPath: string) {
  const run = getAgentRuntime().getActiveChapterRun(projectPath);
  if (run) getAgentRuntime().clearChainSnapshot(run.sessionId);
}

function runningSessions(projectPath: string): string[] {
  const project = normalizeProjectKey(projectPath);
  return getDefaultRunStateStore()
    .activeSessionIds()
    .filter((id) => {
      const session = getSession(id);
      return session !== undefined && normalizeProjectKey(session.projectPath) === project;
    });
}

function sessionsOfRunningTasks(projectPath: string): string[] {
  const tasks = getBgTaskRegistry().listByProject(projectPath);
  return tasks.filter(({ status }) => status === "running").map(({ childSessionId }) => childSessionId);
}
