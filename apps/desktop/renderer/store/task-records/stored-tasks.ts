import { type BrimelDesktop, errorMessage, parseJson, type TaskRecord } from "@tessary/shared-contracts";

export interface BackgroundTask {
  id: string;
  /** Chosen by the page that started it. */
  type: string;
  status: "running" | "completed" | "failed" | "cancelled";
  /** What the author reads. */
  label: string;
  /** ISO 8601. */
  createdAt: string;
  updatedAt: string;
  error?: string;
  result?: unknown;
}

/** Best effort: the window's own list does not depend on it. A task that began without a project is not stored. */
export async function persistTask(desktop: BrimelDesktop, task: BackgroundTask, projectId: string | undefined) {
  if (!projectId) return;
  const { id, type, label, status, error, result } = task;
  try {
    await desktop.upsertTask({
      taskId: id,
      projectId,
      taskType: type,
      name: label,
      status: status === "cancelled" ? "failed" : status,
      ...(error !== undefined && { errorMessage: error }),
      ...(result !== undefined && { outputPayload: JSON.stringify(result) }),
    });
  } catch (error) {
    console.warn(`[background-tasks] "${label}" was not stored:`, errorMessage(error));
  }
}

export function fromStored(task: TaskRecord): BackgroundTask {
  const { taskId, taskType, name, status, createdAt, updatedAt, errorMessage: error, outputPayload } = task;
  const result = outputPayload === undefined ? undefined : parseJson(outputPayload);
  return {
    id: taskId,
    type: taskType,
    status: status === "queued" ? "running" : status,
    label: name,
    createdAt: toIso(createdAt),
    updatedAt: toIso(updatedAt),
    ...(error !== undefined && { error }),
    ...(result !== undefined && { result }),
  };
}

/** The database names no time zone, and a browser would take the time for a local one. */
const toIso = (stored: string): string => `${stored.replace(" ", "T")}Z`;
