/*
 * Lets a session follow the child agents it sent to the background: list them, fetch a result,
 * stop one. Nothing is kept here; each call asks the task registry afresh. Fetching and cancelling
 * first look the task up by id and session, and only then go on to resultOf or cancel. Fetching a
 * completed result also marks it as claimed, which takes it out of the count of waiting results in
 * the list. Refusals come back as ordinary output, with a reason in the metadata, for the model to
 * read.
 */
import type { BgTaskRecord } from "@tessary/shared-contracts";
import { z } from "zod";
import { renderBgDigestLine } from "../background-tasks/digest-line";
import { getBgTaskRegistry } from "../background-tasks/task-registry";
import type { ToolContext, ToolDefinition, ToolResult } from "../contracts/tool";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";
import { spawnBackgroundAgentTool } from "./spawn-background-agent";

/**
 * The Record type demands a label for each status, so a new status does not compile until it has
 * one here.
 */
const STATUS_LABELS: Readonly<Record<BgTaskRecord["status"], string>> = {
  running: "运行中",
  completed: "已完成",
  failed: "失败",
  aborted: "已取消",
  interrupted: "已中断（应用重启）",
};
/** A digest of this length is only the beginning of its prompt. */
const CUT_DIGEST_CHARS = 120;

const bgTasksStatusTool = defineTool({
  id: "bg_tasks_status",
  class: "read",
  description:
    "查看你派发的后台任务列表（运行中/已完成/失败/已取消），每个任务带 taskId、角色、耗时和任务摘要。想在结果送达前主动查进度、或派发被上限拦住想看看在跑哪些任务时，用它。",
  parameters: z.object({}),
  async execute(_parameters, { sessionId }: ToolContext): Promise<ToolResult> {
    const title = "bg_tasks_status";
    const tasks = getBgTaskRegistry().listByParent(sessionId);
    if (tasks.length === 0) {
      return { title, output: "当前没有后台任务。需要长活并行时用 spawn_agent_bg 派发（立即返回，不阻塞对话）。" };
    }
    // One reading of the clock serves the whole list, so the running times in it can be compared.
    const now = Date.now();
    const running = tasks.filter(({ status }) => status === "running").length;
    // A record may lack the claimed field, and that counts as unclaimed. Failed and cancelled
    // tasks have no result to wait for and are left out.
    const unclaimed = tasks.filter(({ status, claimed }) => status === "completed" && !claimed).length;
    const output = [
      `共 ${tasks.length} 个后台任务（运行中 ${running} 个）：`,
      ...tasks.map((task) => describeRecord(task, now)),
      ...(unclaimed > 0 ? [`有 ${unclaimed} 个已完成任务待领取结果——调 bg_task_result 传对应 taskId。`] : []),
    ].join("\n");
    const shown = tasks.map(({ taskId, childSessionId, role, status, startedAt, notify, claimed = false }) => ({
      taskId,
      childSessionId,
      role,
      status,
      startedAt,
      notify,
      claimed,
    }));
    return { title, output, metadata: { tasks: shown } };
  },
});

function describeRecord(task: BgTaskRecord, now: number): string {
  const { taskId, role, promptDigest, status, startedAt, updatedAt, error, claimed } = task;
  return [
    `- [${STATUS_LABELS[status]}] ${role}（taskId: ${taskId}）`,
    `  任务: ${renderBgDigestLine(promptDigest)}${promptDigest.length >= CUT_DIGEST_CHARS ? "…" : ""}`,
    status === "running"
      ? `  已运行 ${formatDuration(now - startedAt)}`
      : `  用时 ${formatDuration(updatedAt - startedAt)}`,
    ...(status === "failed" && error ? [`  失败原因: ${error}`] : []),
    ...(status === "completed" && claimed ? ["  （结果已领取）"] : []),
  ].join("\n");
}

export function formatDuration(ms: number): string {
  // Rounding comes before the units are split: 59,600 ms become 60 seconds and read as 1 minute 0
  // seconds, never as 60 seconds. 7,385,000 ms are 123 full minutes, shown as 2 hours 3 minutes.
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return `${seconds} 秒`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes} 分 ${seconds % 60} 秒`;
  return `${Math.floor(minutes / 60)} 时 ${minutes % 60} 分`;
}

/** A session's own task. One of another session is unknown to it. */
function findOwnTask(taskId: string, { sessionId }: ToolContext): BgTaskRecord | undefined {
  const task = getBgTaskRegistry().get(taskId);
  // An unknown id gives undefined here, which equals no session id, so both cases end in the same
  // answer.
  return task?.parentSessionId === sessionId ? task : undefined;
}

const NOT_FOUND = {
  output: "找不到这个后台任务。用 bg_tasks_status 查看你名下任务的 taskId 后重试。",
  metadata: { ok: false, reason: "not-found" },
};

/**
 * The same schema describes the parameters to the model and is given to withParameters, so the two
 * cannot drift apart. An empty id is turned down before any lookup.
 */
const resultParameters = z.object({
  taskId: z.string().min(1).describe("后台任务 id（来自 spawn_agent_bg 的返回或 bg_tasks_status 列表）"),
});

const bgTaskResultTool = defineTool({
  id: "bg_task_result",
  class: "read",
  description:
    "领取一个已完成后台任务的完整结果（传 taskId）。任务还在跑会告诉你仍在运行；失败/已取消的任务会说明状态与原因。领取过的结果可以重复查看。",
  parameters: resultParameters,
  execute: withParameters(
    resultParameters,
    ({ taskId }, context: ToolContext): ToolResult => {
      const task = findOwnTask(taskId, context);
      return { title: "bg_task_result", ...(task ? resultOf(task) : NOT_FOUND) };
    },
    (error) => ({ title: "bg_task_result", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

function resultOf(task: BgTaskRecord): Omit<ToolResult, "title"> {
  const { taskId, childSessionId, role, status, startedAt, error, result } = task;
  if (status !== "completed") {
    // Past the check above, status can no longer be "completed", so the lookup needs a text for
    // each of the other four only.
    const why = {
      running: `仍在运行，已运行 ${formatDuration(Date.now() - startedAt)}。等它完成后再来领取；期间你可以继续其他工作。`,
      failed: `失败了：${error || "未知原因"}。可重派（spawn_agent_bg）或改同步 spawn_agent。`,
      aborted: "已被取消，没有结果。需要的话重新派发。",
      interrupted: "因应用重启中断，没有产出结果（后台任务不跨重启续跑）。需要的话重新派发。",
    };
    return { output: `后台任务（${role}）${why[status]}`, metadata: { ok: false, reason: status, taskId } };
  }
  // The claim decides the heading alone. The content comes from the record already in hand, so it
  // can be fetched again and again.
  const claim = getBgTaskRegistry().markClaimed(taskId);
  const head = claim.ok && claim.alreadyClaimed ? "的结果（此前已领取过，再次给出）：" : "已完成，完整结果如下：";
  // An empty text gets the placeholder too, which `??` would let through.
  const content = result?.content || "（子代理没有返回内容。）";
  return {
    output: `后台任务（${role}）${head}\n\n${content}`,
    metadata: { taskId, childSessionId, role, status, claimed: true },
  };
}

const cancelParameters = z.object({
  taskId: z.string().min(1).describe("要取消的后台任务 id（来自 spawn_agent_bg 的返回或 bg_tasks_status 列表）"),
});

const bgTaskCancelTool = defineTool({
  id: "bg_task_cancel",
  class: "read",
  description:
    "取消一个还在运行的后台任务（传 taskId）。已完成/已取消的任务不能重复取消，会如实告诉你当前状态。用户说「不用查了」「把那个后台任务停掉」时用它。",
  parameters: cancelParameters,
  execute: withParameters(
    cancelParameters,
    ({ taskId }, context: ToolContext): ToolResult => {
      const task = findOwnTask(taskId, context);
      return { title: "bg_task_cancel", ...(task ? cancel(task) : NOT_FOUND) };
    },
    (error) => ({ title: "bg_task_cancel", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

function cancel({ taskId, role, status }: BgTaskRecord): Omit<ToolResult, "title"> {
  // The registry decides whether the task can still be stopped. The status in hand was read just
  // before and serves only to word the refusal.
  const cancelled = getBgTaskRegistry().cancel(taskId);
  if (!cancelled.ok) {
    const { reason } = cancelled;
    const output = `后台任务（${role}）当前状态是「${STATUS_LABELS[status]}」，无需取消。`;
    return { output, metadata: { ok: false, reason, taskId, status } };
  }
  const output = `已发出取消指令，后台任务（${role}）正在停止。它已跑出的部分进度会保留在它的会话里，但不会有最终结果。`;
  return { output, metadata: { ok: true, taskId, role } };
}

/** Child agents that work while the leader goes on. */
export const backgroundTaskTools: readonly ToolDefinition[] = [
  spawnBackgroundAgentTool,
  bgTasksStatusTool,
  bgTaskResultTool,
  bgTaskCancelTool,
];
