import type { TaskRecord, TaskStatus, TaskUpsert } from "../../task-records/task-requests";
import { request } from "../member-kinds";

/** Tasks. */
export const taskRecordsMembers = {
  listTasks: request("task:list").as<(projectId: string, limit?: number) => TaskRecord[]>(),
  upsertTask: request("task:upsert").as<(input: TaskUpsert) => void>(),
  updateTaskStatus:
    request("task:update-status").as<(taskId: string, status: TaskStatus, errorMessage?: string) => void>(),
  deleteTask: request("task:delete").as<(taskId: string) => void>(),
};
