/*
 * Stores background tasks in the project database and answers the four IPC channels through which
 * pages list, write and delete them. Arguments from a page are parsed with zod in the channel
 * handlers, and only the parsed values reach the records, which hold the SQL and check nothing
 * themselves. The database is asked for anew on each call, so no connection or statement is kept
 * between calls.
 */
import { type TaskRecord, type TaskStatus, type TaskUpsert, taskUpsertSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { StoryDatabase } from "../../ground/database/connection";
import { storeForProject } from "../../ground/database/store-for-project";
import { withoutNulls } from "../../ground/database/without-nulls";

/**
 * Applies only where the limit is undefined; a given 0 stays 0.
 */
const DEFAULT_LIMIT = 50;
const statusUpdateSchema = taskUpsertSchema.pick({ taskId: true, status: true, errorMessage: true });

export type TaskRecords = ReturnType<typeof createTaskRecords>;

/** The background tasks that pages run and report, so that their list outlives the window. */
export function createTaskRecords({ getDb }: Pick<StoryDatabase, "getDb">) {
  return {
    /** The newest first. */
    listTasks: (projectId: string, limit = DEFAULT_LIMIT): TaskRecord[] =>
      getDb()
        .prepare<[string, number], TaskRecord>(
          `SELECT task_id AS taskId, project_id AS projectId, task_type AS taskType, name, status,
             error_message AS errorMessage, output_payload AS outputPayload, created_at AS createdAt,
             updated_at AS updatedAt
           FROM tasks WHERE project_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?`,
        )
        .all(projectId, limit)
        .map(withoutNulls),

    /** A stored task keeps its project, type, name and time of creation. */
    upsertTask({ taskId, projectId, taskType, name, status, errorMessage, outputPayload }: TaskUpsert): void {
      // `excluded` is the row that was offered. A second upsert of the same id therefore
      // overwrites status, error and output, even with nothing, while the remaining columns are
      // left alone.
      const insert = getDb().prepare(
        `INSERT INTO tasks
           (task_id, project_id, task_type, name, description, input_text, status, error_message, output_payload)
         VALUES (@taskId, @projectId, @taskType, @name, '', '', @status, @errorMessage, @outputPayload)
         ON CONFLICT (task_id) DO UPDATE SET status = excluded.status, error_message = excluded.error_message,
           output_payload = excluded.output_payload, updated_at = datetime('now')`,
      );
      const task = { taskId, projectId, taskType, name, status, errorMessage, outputPayload };
      storeForProject(projectId, () => insert.run(task));
    },

    // The error is written on every call, so a status that comes without one does not keep the
    // earlier message. An id without a row changes nothing and raises no error.
    updateTaskStatus(taskId: string, status: TaskStatus, errorMessage?: string): void {
      getDb()
        .prepare("UPDATE tasks SET status = ?, error_message = ?, updated_at = datetime('now') WHERE task_id = ?")
        .run(status, errorMessage, taskId);
    },

    deleteTask(taskId: string): void {
      getDb().prepare("DELETE FROM tasks WHERE task_id = ?").run(taskId);
    },
  };
}

export function registerTaskIpc({ answer }: DesktopChannels, tasks: TaskRecords): void {
  // A null limit becomes undefined, so that the default of 50 takes over. Negative numbers are
  // rejected because SQLite reads a negative LIMIT as no limit at all.
  answer("task:list", (projectId, limit) =>
    tasks.listTasks(z.string().parse(projectId), z.int().min(0).nullish().parse(limit) ?? undefined),
  );
  answer("task:upsert", (input) => tasks.upsertTask(taskUpsertSchema.parse(input)));
  answer("task:update-status", (taskId, status, errorMessage) => {
    const task = statusUpdateSchema.parse({ taskId, status, errorMessage: errorMessage ?? undefined });
    tasks.updateTaskStatus(task.taskId, task.status, task.errorMessage);
  });
  answer("task:delete", (taskId) => tasks.deleteTask(statusUpdateSchema.shape.taskId.parse(taskId)));
}
