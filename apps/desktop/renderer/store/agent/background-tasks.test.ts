/*
 * Loads the background tasks of one project twice through a faked desktop API whose answer changes
 * in between. It checks how the second answer is merged into the first, and that the warning about
 * interrupted tasks comes once.
 */
import type { BgTaskRecord, BrimelDesktop } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { createAppStore } from "../app-store";
import { useToastStore } from "../toasts";

it("brings child agents up to date, and tells once a project of those that the last exit cut off", async () => {
  installLocalStorage();
  const task = (childSessionId: string, status: BgTaskRecord["status"]): BgTaskRecord => ({
    taskId: `bg_${childSessionId}`,
    childSessionId,
    status,
    parentSessionId: "s1",
    role: "researcher",
    projectPath: "/a",
    promptDigest: "",
    startedAt: 1,
    updatedAt: 2,
    notify: "toast",
    claimed: true,
  });
  // The fake reads this variable at each call, so assigning a new list changes the next answer.
  let tasks = [task("c1", "interrupted"), task("c2", "interrupted"), task("c3", "running")];
  const desktop = { listAgentBgTasks: async () => ({ tasks }) };
  const store = createAppStore(desktop as unknown as BrimelDesktop);
  store.setState({ currentProject: { path: "/a", name: "长夜", type: "novel" }, resolvedLocale: "zh-CN" });
  await store.getState().loadAgentBgTasks();
  // The second list lacks c2 and finishes c3. Merging must keep c2 from before and replace c3,
  // which gives three entries.
  tasks = [task("c1", "interrupted"), task("c3", "completed")];
  await store.getState().loadAgentBgTasks();

  const { bgTasksByChildSession } = store.getState();
  expect(Object.values(bgTasksByChildSession).map(({ status }) => status)).toEqual([
    ...["interrupted", "interrupted", "completed"],
  ]);
  expect(bgTasksByChildSession.c3).not.toHaveProperty("digest");
  // The second load finds c1 interrupted again, but the project has been told already: the one
  // toast still counts 2.
  expect(useToastStore.getState().toasts.map(({ message }) => message)).toEqual([
    "上次退出时有 2 个后台任务被中断（后台任务不跨重启续跑）",
  ]);
});
