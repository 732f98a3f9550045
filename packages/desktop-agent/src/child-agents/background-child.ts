/*
 * Sends a child agent off as a background task and reports its end to the parent session. The task
 * registry calls start, which dispatches the child and hands its outcome back to the registry. A
 * second branch on the same outcome tells the page and, if asked to, wakes the leader.
 */
import type { BgTaskNotify } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { bgTaskDigest } from "../background-tasks/digest-line";
import { getBgTaskRegistry } from "../background-tasks/task-registry";
import type { BgTaskHandle, BgTaskOutcome } from "../contracts/background-task";
import type { RunBackgroundSubagentOptions } from "../contracts/child-agents";
import type { BgCompletedInfo } from "../contracts/leader-event";
import { renderBgCompletedEventMessage } from "../event-turns/event-messages";
import { normalizeProjectKey } from "../files/project-key";
import { logger } from "../runs/logger";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { getSession } from "../sessions/session-store";
import { runChildAgent } from "./child-by-role";
import { requireSession } from "./child-sessions";
import { tetherTo } from "./run-child";

/** Starts a child that works on while its parent's conversation goes on, and even after the turn that sent it off. */
export function runSubagentBackground(
  parts: RuntimeParts,
  parentSessionId: string,
  role: string,
  prompt: string,
  { spawnDepth, notify = "toast" }: RunBackgroundSubagentOptions = {},
): BgTaskHandle {
  // The project is noted at dispatch, because tellParent later compares it with the one the
  // session then belongs to.
  const { projectPath } = requireSession(parentSessionId);
  return getBgTaskRegistry().dispatchBg({
    parentSessionId,
    projectPath,
    role,
    prompt,
    notify,
    start({ taskId, signal }) {
      const { childSessionId, outcome } = parts.subagents.dispatchBackground({
        parentSessionId,
        role,
        prompt,
        signal,
        // The child is tied to its own signal and not to the parent's turn, which may be over long
        // before. Its events go out under its own session id, and its messages are stored.
        complete: (child) =>
          runChildAgent(parts, child, {
            ...tetherTo({
              abort: child.signal,
              spawnDepth,
              emitChildEvent: (data) => parts.sendRuntimeEvent(child.session.id, { type: "child", data }),
            }),
            persistMessages: true,
          }),
      });
      const task = { taskId, role, childSessionId, digest: bgTaskDigest(prompt) };
      // Not awaited, so the handle is returned at once. The catch belongs to this branch alone: a
      // failed report is logged, while the registry still gets the outcome as it was.
      outcome
        .then((ended) => tellParent(parts, { parentSessionId, projectPath }, task, ended, notify))
        .catch((error) => {
          const entry = { sessionId: parentSessionId, taskId, err: errorMessage(error) };
          logger.warn(entry, "bg wake notify failed (defensive)");
        });
      return { childSessionId, outcome };
    },
  });
}

/** The page learns of every end. Only a child that was to wake the leader has it report, and not when it was stopped. */
async function tellParent(
  parts: RuntimeParts,
  { parentSessionId, projectPath }: { parentSessionId: string; projectPath: string },
  task: Omit<BgCompletedInfo, "error">,
  outcome: BgTaskOutcome,
  notify: BgTaskNotify,
): Promise<void> {
  const { taskId, role } = task;
  const { status } = outcome;
  // The error field is added only for a failed task with a filled error; spreading false or an
  // empty string adds nothing.
  const bgInfo: BgCompletedInfo = { ...task, ...(status === "failed" && outcome.error && { error: outcome.error }) };
  // If the registry no longer knows the task, the present moment stands in for its start.
  const startedAt = getBgTaskRegistry().get(taskId)?.startedAt ?? Date.now();
  parts.sendRuntimeEvent(parentSessionId, { type: "bg-update", data: { ...bgInfo, status, notify, startedAt } });

  // Stands after the page's update, so a toast or an aborted task is still shown there.
  if (notify !== "wake" || status === "aborted") return;
  // In a copy of the project, which the author may have opened meanwhile, the conversation has the same id.
  const parent = getSession(parentSessionId);
  // Only a session that is found and belongs to another project stops the report. When none is
  // found, the event is still handed on.
  if (parent && normalizeProjectKey(parent.projectPath) !== normalizeProjectKey(projectPath)) return;
  await parts.runtime().notifyLeaderEvent(parentSessionId, {
    kind: "bg_completed_event",
    userContent: renderBgCompletedEventMessage(bgInfo),
    dedupeKey: taskId,
    bgInfo,
    logMeta: { taskId, role },
  });
}
