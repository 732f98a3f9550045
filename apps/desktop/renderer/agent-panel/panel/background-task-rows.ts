/*
 * Turns background task entries into what the rows show: label key, icon and tone for a status, a
 * short reading of the time taken, and the sorted list for a project. The functions keep no state,
 * so callers pass in the current time and the translator.
 */
import type { IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import { sameProjectPath } from "../../store/project/project-paths";
import type { BgTaskEntry } from "../records";

export type TaskTone = "running" | "completed" | "failed" | "aborted" | "interrupted" | "unknown";

interface TaskPresentation {
  key: string;
  icon: IconName;
  tone: TaskTone;
}

const PRESENTATIONS: ReadonlyMap<string, TaskPresentation> = new Map<string, TaskPresentation>([
  ["running", { key: "agent.bgTaskRunning", icon: "progress_activity", tone: "running" }],
  ["completed", { key: "agent.bgTaskCompleted", icon: "check_circle", tone: "completed" }],
  ["failed", { key: "agent.bgTaskFailed", icon: "error", tone: "failed" }],
  ["aborted", { key: "agent.bgTaskCancelled", icon: "cancel", tone: "aborted" }],
  ["interrupted", { key: "agent.bgTaskInterrupted", icon: "power_off", tone: "interrupted" }],
]);

const UNKNOWN: TaskPresentation = { key: "agent.bgTaskUnknown", icon: "help", tone: "unknown" };

/**
 * A status outside the table gets the unknown presentation, so callers need no check of their own.
 */
export const bgTaskStatusPresentation = (status: string): TaskPresentation => PRESENTATIONS.get(status) ?? UNKNOWN;

export function formatElapsed(ms: number, t: Lookup): string {
  // A start later than the given time would make this negative, so it stops at zero. Units round
  // down: 5,400,000 ms are 5,400 seconds, then 90 minutes, which read as 1 hour and 30 minutes.
  const seconds = Math.max(0, Math.floor(ms / 1000));
  if (seconds < 60) return t("agent.elapsedSeconds", { value: seconds });
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return t("agent.elapsedMinutes", { value: minutes });
  return t("agent.elapsedHours", { value: Math.floor(minutes / 60), rest: minutes % 60 });
}

/** How long a task has run, or ran. */
export const elapsedOf = ({ status, startedAt, updatedAt }: BgTaskEntry, now: number): number =>
  (status === "running" ? now : updatedAt) - startedAt;

/** The project's tasks: those at work first, and in both groups the latest change first. */
export function bgTaskEntriesForProject(
  entries: Readonly<Record<string, BgTaskEntry>>,
  projectPath: string | undefined,
): BgTaskEntry[] {
  // As numbers the flags can be subtracted: a running task compared with an ended one gives 0 - 1,
  // which is negative and puts it first. Two of a kind give 0, and the time of the change decides.
  const isRunning = ({ status }: BgTaskEntry) => Number(status === "running");
  return Object.values(entries)
    .filter((entry) => !projectPath || !entry.projectPath || sameProjectPath(entry.projectPath, projectPath))
    .sort((one, other) => isRunning(other) - isRunning(one) || other.updatedAt - one.updatedAt);
}
