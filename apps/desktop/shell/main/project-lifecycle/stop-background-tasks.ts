import { setTimeout as delay } from "node:timers/promises";
import { cancelBgTasksForProject, getBgTaskRegistry } from "@tessary/desktop-agent";
import type { Logger } from "../logging/process-logger";

const LONGEST_WAIT_MS = 2000;
const LOOK_EVERY_MS = 50;

/** A task still at work would write into a project that is being deleted. One that will not end is left behind. */
export async function stopBackgroundTasks(projectPath: string, log: Logger): Promise<void> {
  const cancelled = cancelBgTasksForProject(projectPath);
  if (cancelled === 0) return;
  log.info({ projectPath, cancelled }, "project:delete cascaded bg task cancellation");

  const countRunning = () =>
    getBgTaskRegistry()
      .listByProject(projectPath)
      .filter(({ status }) => status === "running").length;
  const deadline = Date.now() + LONGEST_WAIT_MS;
  while (countRunning() > 0) {
    if (Date.now() >= deadline) {
      log.warn(
        { projectPath, stillRunning: countRunning() },
        "project:delete: bg tasks not settled within bounded wait → proceeding with deletion (abort signal already sent)",
      );
      return;
    }
    await delay(LOOK_EVERY_MS);
  }
}
