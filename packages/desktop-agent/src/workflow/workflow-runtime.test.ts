/*
 * Drives the assembled runtime against the real session store, with a temporary project folder on
 * disk for each test. The session store and the background task registry are reached through their
 * modules as well as through the runtime, so a test can change a status or start a task behind the
 * runtime's back and then check how it responds. Releasing a project's sessions empties memory but
 * not the disk, which is how the tests tell the two apart.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { getBgTaskRegistry } from "../background-tasks/task-registry";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { RunStateStore } from "../runs/run-state-store";
import { releaseProjectSessions, updateStatus } from "../sessions/session-store";
import { createWorkflowRuntime } from "./workflow-runtime";

let projectPath: string;
let runtime: WorkflowRuntime;
beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "runtime-"));
  // A run state store of its own keeps a test away from the default one.
  runtime = createWorkflowRuntime({ runState: new RunStateStore() });
});
afterEach(() => {
  // The sessions leave memory before their folder goes, so the next test starts without them.
  releaseProjectSessions(projectPath);
  rmSync(projectPath, { recursive: true });
});

const begin = () => runtime.createSession({ agentName: "writer", projectPath, mode: "readonly" });

it("finds a session in its own project only, in memory or on disk", () => {
  const session = begin();
  expect(session).toMatchObject({ permissionMode: "readonly", behaviorMode: "normal" });
  expect(runtime.getSession(session.id)).toBe(session);
  // The trailing slash must not make it another project.
  expect(runtime.getSession(session.id, `${projectPath}/`)).toBe(session);
  expect(runtime.getSession(session.id, tmpdir())).toBeUndefined();

  // From here the session is only on disk: the id alone no longer finds it, while the id with its
  // folder reads it back, mode included.
  releaseProjectSessions(projectPath);
  expect(runtime.getSession(session.id)).toBeUndefined();
  expect(runtime.getSession(session.id, projectPath)?.permissionMode).toBe("readonly");
  expect(runtime.listSessions().sessions).toEqual([]);
  expect(runtime.listSessions(projectPath).sessions).toMatchObject([{ id: session.id }]);
});

it("leaves the modes of a running session as they are", () => {
  const { id } = begin();
  // Both setters have to return true for the chain to be true.
  expect(runtime.setSessionPermissionMode(id, "auto") && runtime.setSessionBehaviorMode(id, "plan")).toBe(true);
  updateStatus(id, "running");
  // With "or", the second setter is called only because the first returned false, so the
  // expectation covers both refusals.
  expect(runtime.setSessionPermissionMode(id, "suggest") || runtime.setSessionBehaviorMode(id, "normal")).toBe(false);
  expect(runtime.getSession(id)).toMatchObject({ permissionMode: "auto", behaviorMode: "plan" });
  expect(runtime.setSessionPermissionMode("nobody", "auto")).toBe(false);
});

it("takes a participation gear only with valid options and while the session rests", () => {
  const leader = begin();
  // The cast lets the test pass gears and options that the declared types would reject.
  const set = runtime.setSessionParticipationGear as (id: string, gear: string, options?: object) => boolean;
  expect(set(leader.id, "balanced", { balancedAskCategories: ["information_gap"] })).toBe(true);
  // This call names no categories, yet those from the call before are still expected below:
  // options left out keep their value.
  expect(set(leader.id, "steer", { trustAdjudication: true })).toBe(true);
  const chosen = { participationGear: "steer", balancedAskCategories: ["information_gap"], trustAdjudication: true };
  expect(leader).toMatchObject(chosen);

  // One refusal for each reason: an unknown gear, an empty category list, and a flag that is not a
  // boolean.
  expect(set(leader.id, "fast")).toBe(false);
  expect(set(leader.id, "smart", { balancedAskCategories: [] })).toBe(false);
  expect(set(leader.id, "smart", { trustAdjudication: "yes" })).toBe(false);
  // The store hands out the session object itself, so setting the field here is enough to make it
  // count as running.
  leader.status = "running";
  expect(set(leader.id, "smart")).toBe(false);
  expect(leader).toMatchObject(chosen);
});

it("stops the background work of a session that is deleted, even one that has to be read first", async () => {
  const { id } = begin();
  const stopped = new Promise<void>((resolve) => {
    getBgTaskRegistry().dispatchBg({
      parentSessionId: id,
      projectPath,
      role: "researcher",
      prompt: "查清夜禁",
      notify: "silent",
      // The outcome settles only on the abort signal, so the task stays at work until something
      // cancels it.
      start: ({ signal }) => ({
        childSessionId: "child",
        outcome: new Promise((end) =>
          signal.addEventListener("abort", () => {
            end({ status: "aborted" });
            resolve();
          }),
        ),
      }),
    });
  });
  // Deletion now has to load the session from disk before it can tell that the background work is
  // its own to stop.
  releaseProjectSessions(projectPath);
  expect(runtime.deleteSession(id, projectPath)).toBe(true);
  // Without a cancellation this would wait until the test times out.
  await stopped;
  expect(runtime.getSession(id, projectPath)).toBeUndefined();
  expect(runtime.deleteSession(id, projectPath)).toBe(false);
});

it("asks the author only about tools that need a yes", () => {
  const { id } = begin();
  expect(() => runtime.registerPendingConfirmation(id, "read_file", {})).toThrow(
    'tool "read_file" did not produce a pending confirmation',
  );
  // Even in a readonly session a write becomes a question for the author, not an error.
  const { callId } = runtime.registerPendingConfirmation(id, "write_file", { path: "a.md" });
  expect(runtime.getPendingConfirmation(id)).toMatchObject({ name: "write_file", input: { path: "a.md" } });
  expect(runtime.resolveConfirmation(id, callId, true)).toEqual({ callId, approved: true });
  expect(runtime.getPendingConfirmation(id)).toBeUndefined();
});
