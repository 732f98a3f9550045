/*
 * Calls the background task tools through their execute functions, with a model whose replies the
 * test holds back. A spawned child therefore stays running until endTasks answers it, which lets a
 * test look at a task before and after its end. The registry is reached without naming a runtime,
 * so each test drops the tasks of its project when it is over.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { getBgTaskRegistry } from "../background-tasks/task-registry";
import type { GenerateReply } from "../contracts/model-call";
import type { ToolContext } from "../contracts/tool";
import { backgroundTaskTools } from "./background-task-tools";

let agents: AgentRuntimeInTest;
let context: ToolContext;
/** Each lets one child come to its end. */
let replies: ((reply: GenerateReply) => void)[];

beforeEach(() => {
  agents = startAgentRuntime();
  const { projectPath, leader, runtime } = agents;
  context = { projectPath, sessionId: leader.id, abort: new AbortController().signal, skillExecutor: runtime };
  replies = [];
  agents.generate.mockImplementation(() => new Promise((resolve) => replies.push(resolve)));
});
afterEach(() => {
  vi.useRealTimers();
  getBgTaskRegistry().forgetProject(agents.projectPath);
  agents.close();
});

/**
 * A tool that is not found gives an empty output instead of throwing, so the expectation on the
 * text is what fails.
 */
const call = async (toolId: string, parameters: object = {}, given = context) => {
  const result = await backgroundTaskTools.find(({ id }) => id === toolId)?.execute(parameters, given);
  return { output: result?.output ?? "", metadata: result?.metadata };
};
/**
 * When the spawn was refused, taskId is the text "undefined". Use it only after a spawn that went
 * through.
 */
const spawn = async (more: object = {}, given = context) => {
  const { output, metadata } = await call(
    "spawn_agent_bg",
    { agentType: "researcher", prompt: "查渡口", ...more },
    given,
  );
  return { output, metadata, taskId: String(metadata?.taskId) };
};
const endTasks = (content: string) =>
  vi.waitFor(() => {
    // Replies are handed out inside the retried callback because a child may ask for its own only
    // after the first try. The splice empties the list, so no reply is given twice.
    for (const reply of replies.splice(0)) reply(says(content));
    expect(
      getBgTaskRegistry()
        .listByParent(context.sessionId)
        .every(({ status }) => status !== "running"),
    ).toBe(true);
  });

it("hands a long task over and claims its result later", async () => {
  expect((await call("bg_tasks_status")).output).toMatch(/^当前没有后台任务。/);
  const { output, metadata, taskId } = await spawn();
  expect(output).toContain(`- taskId: ${taskId}\n- 子代理: researcher\n- 状态: running\n任务完成时用户会收到通知`);
  expect(metadata).toMatchObject({ role: "researcher", status: "running", notify: "toast" });
  expect((await spawn({ notify: "silent", prompt: "长".repeat(120) })).output).toContain("本任务选了静默");

  // Only Date is faked: durations jump ahead while real timers go on working. 65 seconds read as 1
  // minute and 5 seconds.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 65_000 });
  const running = await call("bg_tasks_status");
  expect(running.output).toMatch(/^共 2 个后台任务（运行中 2 个）：\n- \[运行中\] researcher/);
  expect(running.output).toContain("  任务: 查渡口\n  已运行 1 分 5 秒\n");
  expect(running.output).toContain(`${"长".repeat(120)}…`);
  expect(await call("bg_task_result", { taskId })).toMatchObject({ metadata: { ok: false, reason: "running" } });

  // With the 65 seconds from before, this makes 2 hours, 3 minutes and 5 seconds. From an hour on
  // the seconds are not shown.
  vi.setSystemTime(Date.now() + 2 * 3_600_000 + 2 * 60_000);
  await endTasks("渡口在城东。");
  const status = await call("bg_tasks_status");
  expect(status.output).toContain("  用时 2 时 3 分\n");
  expect(status.output).toContain("\n有 2 个已完成任务待领取结果");
  expect((await call("bg_task_result", { taskId })).output).toBe(
    "后台任务（researcher）已完成，完整结果如下：\n\n渡口在城东。",
  );
  expect((await call("bg_task_result", { taskId })).output).toContain("（此前已领取过，再次给出）：\n\n渡口在城东。");
  expect((await call("bg_tasks_status")).output).toContain("  （结果已领取）");
  expect((await call("bg_task_cancel", { taskId })).output).toBe(
    "后台任务（researcher）当前状态是「已完成」，无需取消。",
  );
});

it("stops a task for its own session only", async () => {
  const { taskId } = await spawn();
  const stranger = { ...context, sessionId: "other" };
  for (const tool of ["bg_task_result", "bg_task_cancel"]) {
    const unknown = await call(tool, { taskId: "bg_x" });
    expect(unknown.metadata).toEqual({ ok: false, reason: "not-found" });
    // A foreign task must get exactly the answer of an unknown id, or a session could learn that
    // the task exists.
    expect(await call(tool, { taskId }, stranger)).toEqual(unknown);
    expect((await call(tool)).output).toMatch(/^Error: /);
  }
  expect((await call("bg_task_cancel", { taskId })).metadata).toMatchObject({ ok: true });
  // A reply that comes after the cancelling must not turn the task into a completed one.
  await endTasks("来不及了");
  expect((await call("bg_task_result", { taskId })).output).toBe(
    "后台任务（researcher）已被取消，没有结果。需要的话重新派发。",
  );
});

it("says why a task was not begun", async () => {
  expect((await spawn({}, { ...context, skillExecutor: undefined })).output).toMatch(/^后台子代理派发通道不可用/);
  expect(await spawn({}, { ...context, sessionId: "gone" })).toMatchObject({
    output: expect.stringMatching(/^后台派发失败（/),
    metadata: { ok: false, reason: "dispatch-failed" },
  });
  expect((await spawn({ notify: "loud" })).output).toMatch(/^Error: /);
  // Nobody answers these three, so they keep running and fill the limit. The fourth spawn is
  // refused.
  for (let task = 0; task < 3; task++) await spawn();
  expect(await spawn()).toMatchObject({
    output: expect.stringContaining("本项目已有 3 个后台任务在跑"),
    metadata: { ok: false, reason: "bg-capacity", limit: 3 },
  });
});
