import { z } from "zod";

/** How the parent session learns that its task has ended: a notice, a turn of its own, or not at all. */
export const bgTaskNotifySchema = z.enum(["toast", "wake", "silent"]);
export type BgTaskNotify = z.infer<typeof bgTaskNotifySchema>;

export const bgTaskStatusSchema = z.enum(["running", "completed", "failed", "aborted", "interrupted"]);
export type BgTaskStatus = z.infer<typeof bgTaskStatusSchema>;

/** Work that a child agent does while its parent's conversation goes on. */
export const bgTaskRecordSchema = z.object({
  taskId: z.string().min(1),
  parentSessionId: z.string().min(1),
  childSessionId: z.string().min(1),
  role: z.string(),
  projectPath: z.string().min(1),
  /** The beginning of the task's prompt. */
  promptDigest: z.string(),
  status: bgTaskStatusSchema,
  /** Times in epoch milliseconds. */
  startedAt: z.number(),
  updatedAt: z.number(),
  result: z.object({ content: z.string() }).optional(),
  error: z.string().optional(),
  notify: bgTaskNotifySchema,
  /** The result has been fetched. Only ever set on a completed task. */
  claimed: z.boolean().optional(),
});
export type BgTaskRecord = z.infer<typeof bgTaskRecordSchema>;
