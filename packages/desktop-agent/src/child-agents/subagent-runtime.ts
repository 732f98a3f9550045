/*
 * Creates a session for each child, lets the caller's `complete` do the work in it and settles how
 * it ended. An awaited dispatch passes failures on to its caller and drops the session from
 * memory. A background dispatch returns at once with a promise that turns failures into outcomes,
 * and records the end in both the run state and the session.
 */
import type { AgentSession } from "@tessary/shared-contracts";
import { errorMessage, isAbortError } from "@tessary/shared-contracts";
import type { BgTaskOutcome } from "../contracts/background-task";
import type { SubagentDispatch, SubagentRuntime } from "../contracts/child-agents";
import type { PermissionService } from "../contracts/permissions";
import { getDefaultRunStateStore, type RunStateStore } from "../runs/run-state-store";
import { recordStatus } from "../sessions/record-status";
import { evictSession, keepInMemory } from "../sessions/session-store";
import { createChildSession, requireSession } from "./child-sessions";

export interface SubagentRuntimeOptions {
  /** What the children of a session may do. */
  narrowPermission(parent: AgentSession): PermissionService;
  runState?: RunStateStore;
}

export function createSubagentRuntime(options: SubagentRuntimeOptions): SubagentRuntime {
  const { narrowPermission, runState = getDefaultRunStateStore() } = options;

  // Looks up the parent first, so an unknown id throws before a session exists. The permission is
  // narrowed from the parent, not from the new child.
  function prepareChild({ parentSessionId, role, prompt }: SubagentDispatch) {
    const parent = requireSession(parentSessionId);
    const session = createChildSession({ parentId: parent.id, agentName: role });
    return { session, permission: narrowPermission(parent), prompt, role };
  }

  // Keeps run state and session in step. They share the words "completed" and "aborted", but a
  // "failed" outcome is stored in the session as "error".
  function endRun(sessionId: string, outcome: BgTaskOutcome): void {
    const { status } = outcome;
    if (status === "completed") runState.completeRun(sessionId);
    else if (status === "aborted") runState.markAborted(sessionId);
    else runState.failRun(sessionId, outcome.error);

    if (status === "failed") recordStatus(sessionId, "error", outcome.error);
    else recordStatus(sessionId, status);
  }

  return {
    async dispatch(input) {
      const child = prepareChild(input);
      const { session, permission, role } = child;
      // Held for as long as the work lasts; the `finally` below is its counterpart and also runs
      // when `complete` throws.
      keepInMemory(session);
      try {
        const { content } = await input.complete(child);
        return { session, permission, result: { childSessionId: session.id, role, content, status: "completed" } };
      } finally {
        evictSession(session.id);
      }
    },

    dispatchBackground(input) {
      const child = prepareChild(input);
      const { session, permission } = child;
      // Replaces the caller's signal for the child: it fires when that one does and also when the
      // run is aborted by its session id.
      const signal = runState.beginRun(session.id, input.signal);
      recordStatus(session.id, "running");
      // The async wrapper turns a synchronous throw of `complete` into a rejection, and
      // `outcomeOf` turns that into a value. The end is therefore recorded for failures too, and
      // before whoever awaits `outcome` goes on.
      const outcome = outcomeOf(async () => input.complete({ ...child, signal })).then((ended) => {
        endRun(session.id, ended);
        return ended;
      });
      return { session, permission, childSessionId: session.id, outcome };
    },
  };
}

async function outcomeOf(work: () => Promise<{ content: string }>): Promise<BgTaskOutcome> {
  try {
    const { content } = await work();
    return { status: "completed", content };
  } catch (error) {
    return isAbortError(error) ? { status: "aborted" } : { status: "failed", error: errorMessage(error) };
  }
}
