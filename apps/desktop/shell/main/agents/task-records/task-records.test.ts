/*
 * Checks the task channels through an application in memory, with a fresh home folder and a
 * registered project for each test. Tasks are written with task:upsert and read back with
 * task:list, so the tests see what is stored and not merely what a call answers.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TaskStatus, TaskUpsert } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

let home: string;
let application: ApplicationInMemory;
let projectId: string;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "tasks-"));
  application = await startApplicationInMemory(home);
  const localFingerprint = join(home, "Documents", "Tessary", "长夜");
  const registration = { localFingerprint, name: "长夜", type: "novel" } as const;
  // Tasks belong to a project, and its id is only known after this registration.
  ({ projectId } = await application.ask("project:ensure-registration", registration));
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

const upsert = (taskId: string, fields: Partial<TaskUpsert> = {}) =>
  application.ask("task:upsert", {
    taskId,
    projectId,
    taskType: "image_gen",
    name: "封面",
    status: "running",
    ...fields,
  });
const list = (limit?: number) => application.ask("task:list", projectId, limit);

it("keeps what a task was started as, and takes over what became of it", async () => {
  await upsert("bgt_1", { errorMessage: "稍后重试" });
  const [started] = await list();
  expect(started).toMatchObject({ taskId: "bgt_1", name: "封面", status: "running", errorMessage: "稍后重试" });
  expect(started).not.toHaveProperty("outputPayload");

  // The second upsert changes the status and the payload but not the name, which stays as the task
  // was started. As it brings no error message, the earlier one is cleared.
  await upsert("bgt_1", { name: "插图", status: "completed", outputPayload: "{}" });
  const { errorMessage: _, ...kept } = started!;
  expect(await list()).toEqual([{ ...kept, status: "completed", outputPayload: "{}", updatedAt: expect.any(String) }]);

  await application.ask("task:update-status", "bgt_1", "failed", "超时");
  expect(await list()).toMatchObject([{ status: "failed", errorMessage: "超时" }]);
  await application.ask("task:delete", "bgt_1");
  // Deleting a task that is already gone is no error.
  await application.ask("task:delete", "bgt_1");
  expect(await list()).toEqual([]);
});

it("lists the newest tasks first, 50 unless more are asked for", async () => {
  for (let number = 1; number <= 51; number++) await upsert(`bgt_${number}`);
  expect(await list()).toHaveLength(50);
  // Sorted by id, "bgt_9" would come first; the expected order is that of creation, even for tasks
  // made in quick succession.
  expect((await list(2)).map(({ taskId }) => taskId)).toEqual(["bgt_51", "bgt_50"]);
});

it("stores no task that is not one", async () => {
  await upsert("bgt_1");
  const before = await list();
  // The cast gets a status past the type check that the application has to refuse when it runs.
  const cancelled = "cancelled" as TaskStatus;
  await expect(upsert("bgt_2", { name: "" })).rejects.toThrow();
  await expect(upsert("bgt_1", { status: cancelled })).rejects.toThrow();
  await expect(application.ask("task:update-status", "bgt_1", cancelled)).rejects.toThrow("无效选项");
  // The refused calls neither added the second task nor altered the first, not even its time of
  // update.
  expect(await list()).toEqual(before);
});
