/*
 * Pins the task schema from both sides: a task without its optional fields parses unchanged, one
 * with status "cancelled" fails.
 */
import { expect, test } from "vitest";
import { taskUpsertSchema } from "./task-requests";

test("a task with an unknown status is refused before it reaches the database", () => {
  const task = { taskId: "t1", projectId: "1", taskType: "image", name: "封面", status: "failed" };
  expect(taskUpsertSchema.parse(task)).toEqual(task);
  expect(taskUpsertSchema.safeParse({ ...task, status: "cancelled" }).success).toBe(false);
});
