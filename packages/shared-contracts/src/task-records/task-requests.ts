import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

// What the page asks the main process to store in the project's task history.

export const taskStatusSchema = z.enum(["queued", "running", "completed", "failed"]);
export type TaskStatus = z.infer<typeof taskStatusSchema>;

/** A task that is already stored changes only its status, its error message and its output. */
export const taskUpsertSchema = z.object({
  taskId: nonEmptyText,
  projectId: nonEmptyText,
  taskType: nonEmptyText,
  name: nonEmptyText,
  status: taskStatusSchema,
  errorMessage: z.string().optional(),
  /** The task's result, written as JSON text. */
  outputPayload: z.string().optional(),
});
export type TaskUpsert = z.infer<typeof taskUpsertSchema>;

/** A task as it is stored. Times are in UTC, to the second: "2026-01-31 08:00:00". */
export type TaskRecord = TaskUpsert & { createdAt: string; updatedAt: string };
