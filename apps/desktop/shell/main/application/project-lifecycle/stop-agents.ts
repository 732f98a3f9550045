import { setTimeout as delay } from "node:timers/promises";
import {
  cancelBgTasksForProject,
  getBgTaskRegistry,
  getDefaultRunStateStore,
  getSession,
  normalizeProjectKey,
} from "@tessary/desktop-agent";
import type { Logger } from "../../ground/logging/process-logger";

const LONGEST_WAIT_MS = 2000;
const LOOK_EVERY_MS = 50;

/** An agent still at work would write into a project that is being deleted. One that will not end is left behind. */
export async function stopAgents(projectPath: string, log: Logger): Promise<void> {
  const cancelled = cancelBgTasksForProject(projectPath);
  if (cancelled > 0) log.info({ projectPath, cancelled }, "project:delete cascaded bg task cancellation");

  const deadline = Date.now() + LONGEST_WAIT_MS;
  while (true) {
    const runs = runningSessions(projectPath);
    // Each time: a leader that was stopped may go on to report what waited for it.
    for (const sessionId of runs) getDefaultRunStateStore().abortRun(sessionId);
    const stillRunning = new Set([...runs, ...sessionsOfRunningTasks(projectPath)]).size;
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
