/*
 * Starts a child agent in the background and answers at once with a handle, without waiting for
 * its result. The handler checks for an executor, dispatches the task and writes a reply that
 * tells the model how the result will arrive and which tools follow it up. When dispatch fails,
 * the error becomes an answer that names a way forward. The outcome of the child's work is not
 * part of this reply; it is claimed later with the task's id.
 */
import { bgTaskNotifySchema, errorMessage } from "@tessary/shared-contracts";
import { z } from "zod";
import { BgCapacityError } from "../background-tasks/task-registry";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { logger } from "../runs/logger";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";

const parametersSchema = z.object({
  agentType: z
    .string()
    .min(1)
    .describe(
      "The role or type of the subagent, e.g. story-architect, narrative-writer, consistency-checker — same roles as spawn_agent",
    ),
  prompt: z
    .string()
    .min(1)
    .describe(
      "Task description and all relevant context for the subagent — it does not share your conversation history, so include everything it needs",
    ),
  notify: bgTaskNotifySchema
    .optional()
    .describe(
      '"toast" (default): the author gets a notification, and you get a summary of unclaimed results in your next turn. "wake": you are woken to report the result as soon as you are idle. "silent": the result is only recorded; look it up with bg_tasks_status. Set this only when the author asked for a particular behaviour.',
    ),
});

/**
 * The sentence in the reply for each kind of notice. It is indexed by the notify value, so a new
 * kind in the shared schema needs an entry here.
 */
const DELIVERY = {
  toast: "任务完成时用户会收到通知，未领取的结果也会在你下一轮的提示段里列出。",
  wake: "任务完成后会自动唤醒你（leader）汇报结果。",
  silent: "本任务选了静默：完成时不通知，你需要时用 bg_task_result / bg_tasks_status 查。",
};

/** Hands a task to a child agent that outlives the turn: only `bg_task_cancel` stops it, not the author's stop. */
export const spawnBackgroundAgentTool = defineTool({
  id: "spawn_agent_bg",
  class: "read",
  description:
    "Start a subagent in the background and get a task handle back at once, so that you can go on talking with the author. Use it for long tasks (deep research, book analysis, long review passes) where blocking the conversation is not worth it; when you need the result in this turn, use spawn_agent instead. The author is notified when the task finishes, unless quiet mode was asked for. Check progress with bg_tasks_status, claim the result with bg_task_result, stop the task with bg_task_cancel.",
  parameters: parametersSchema,
  execute: withParameters(
    parametersSchema,
    ({ agentType, prompt, notify }, { sessionId, skillExecutor, spawnDepth }: ToolContext): ToolResult => {
      const title = `spawn_agent_bg: ${agentType}`;
      if (!skillExecutor) {
        const output =
          "后台子代理派发通道不可用（当前运行环境未注入后台执行器）。可改用同步的 spawn_agent（会等它跑完再继续）。";
        return { title, output };
      }
      try {
        // Fields that are unset are left out instead of being passed as undefined. Depth is
        // compared with undefined because 0 is a real value: depth 0 without notify gives an
        // object holding only spawnDepth 0. Unlike spawn_agent, no abort signal is passed.
        const options = { ...(spawnDepth !== undefined && { spawnDepth }), ...(notify && { notify }) };
        // Returns the task's record directly, with nothing to await. An error caught below
        // therefore comes from the dispatch, not from the child's later work.
        const task = skillExecutor.runSubagentBackground(sessionId, agentType, prompt, options);
        const { taskId, childSessionId, role, status } = task;
        const output = [
          "后台任务已启动（不等它跑完，你现在可以继续对话或做其他事）：",
          `- taskId: ${taskId}`,
          `- 子代理: ${role}`,
          `- 状态: ${status}`,
          DELIVERY[notify ?? "toast"],
          "领取结果用 bg_task_result 传 taskId；中途想停它用 bg_task_cancel；查进度用 bg_tasks_status。",
          `向用户提一句「已在后台启动 ${role}」即可，无需等待。`,
        ].join("\n");
        // The metadata repeats the handle in structured form. An unset notify is reported as toast
        // here and in the text, so the executor's own default has to agree.
        return { title, output, metadata: { taskId, childSessionId, role, status, notify: notify ?? "toast" } };
      } catch (error) {
        // The title is set here because the refusal leaves it out.
        return { title, ...refusal(error, sessionId) };
      }
    },
    (error) => ({ title: "spawn_agent_bg", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

/**
 * Splits failures by what the model can do next: wait or cancel when the project is full,
 * otherwise use the synchronous tool or retry.
 */
function refusal(error: unknown, sessionId: string): Omit<ToolResult, "title"> {
  // Reaching the limit is an ordinary state, so it is answered without a log entry. With a limit
  // of 3, the text names 3 running tasks and the metadata carries the same number.
  if (error instanceof BgCapacityError) {
    const { limit } = error;
    return {
      output: `派发失败：本项目已有 ${limit} 个后台任务在跑，达到上限。等其中一个完成，或先用 bg_tasks_status 查看在跑任务、bg_task_cancel 取消不再需要的，然后再重试。`,
      metadata: { ok: false, reason: "bg-capacity", limit },
    };
  }
  const message = errorMessage(error);
  // The model gets the message only as text, so the log keeps it together with the session.
  logger.warn({ sessionId, err: message }, "spawn_agent_bg: dispatch failed → graceful degrade");
  return {
    output: `后台派发失败（${message}）。可改用同步的 spawn_agent，或稍后重试。`,
    metadata: { ok: false, reason: "dispatch-failed" },
  };
}
