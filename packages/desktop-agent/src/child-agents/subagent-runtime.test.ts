/*
 * Runs the subagent runtime against real session files in a temporary folder, with `complete`
 * callbacks standing for the child's work. The tests look at three places that must agree on how a
 * child ended: the outcome, the run state and the stored session. Forking is tested here too,
 * because forks and children are attached to their parent by the same code.
 */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentSession } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { SubagentCompletion } from "../contracts/child-agents";
import type { PermissionService } from "../contracts/permissions";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { RunStateStore } from "../runs/run-state-store";
import { addMessage, createSession, getSession, loadSession, releaseProjectSessions } from "../sessions/session-store";
import { attachChild, forkSession } from "./child-sessions";
import { createSubagentRuntime } from "./subagent-runtime";

/**
 * An empty object is enough: the runtime hands it on by reference and calls nothing on it.
 */
const permission = {} as PermissionService;
let projectPath: string;
let parent: AgentSession;
let runState: RunStateStore;

beforeEach(() => {
  projectPath = mkdtempSync(join(tmpdir(), "subagents-"));
  parent = createSession({ agentName: "writer", projectPath, permissionMode: "auto" });
  runState = new RunStateStore();
});
afterEach(() => {
  vi.restoreAllMocks();
  // The session store outlives a test, so its sessions are let go before their folder disappears.
  releaseProjectSessions(projectPath);
  rmSync(projectPath, { recursive: true });
});

/**
 * Each call builds a new runtime, but all of them share the test's `runState`, which the tests can
 * therefore read and abort through.
 */
const runtime = () => createSubagentRuntime({ narrowPermission: () => permission, runState });
const task = (complete: (child: SubagentCompletion) => Promise<{ content: string }>) => ({
  parentSessionId: parent.id,
  role: "researcher",
  prompt: "查清唐代夜禁",
  complete,
});

it("gives a child a session of its own, which stays on disk and leaves the memory", async () => {
  const { session, result } = await runtime().dispatch(
    task(async (child) => {
      // The status is still "idle" while the work goes on: only a background dispatch marks its
      // session as running.
      expect(child).toMatchObject({ permission, prompt: "查清唐代夜禁", session: { status: "idle" } });
      return { content: "五更前不得夜行" };
    }),
  );
  expect(result).toEqual({
    childSessionId: session.id,
    role: "researcher",
    content: "五更前不得夜行",
    status: "completed",
  });
  // Gone from memory, yet the load below finds it, so it must come from disk.
  expect(getSession(session.id)).toBeUndefined();
  expect(loadSession(session.id, projectPath)).toMatchObject({
    agentName: "researcher",
    permissionMode: "auto",
    parentId: parent.id,
    sessionRole: "child",
  });

  // A failure reaches the caller unchanged. The child was attached to its parent before the work
  // began, so it stays as the second entry, and it leaves the memory all the same.
  await expect(runtime().dispatch(task(() => Promise.reject(new Error("no model"))))).rejects.toThrow("no model");
  expect(parent.children).toHaveLength(2);
  expect(getSession(parent.children[1] ?? "")).toBeUndefined();
});

it("reports how a child in the background ended", async () => {
  const ends = [
    { complete: async () => ({ content: "查完了" }), outcome: { status: "completed", content: "查完了" } },
    { complete: () => Promise.reject(createAbortError()), outcome: { status: "aborted" } },
    {
      // Throws at once instead of returning a rejected promise, and must still end up as an
      // outcome rather than escape from the dispatch.
      complete: () => {
        throw new Error("no model");
      },
      outcome: { status: "failed", error: "no model" },
    },
  ];
  for (const { complete, outcome } of ends) {
    const child = runtime().dispatchBackground(task(complete));
    // Read without an await in between: the status is set before the dispatch returns, and the end
    // is recorded only in a later microtask.
    expect(getSession(child.childSessionId)?.status).toBe("running");
    expect(await child.outcome).toEqual(outcome);
    // The outcome says "failed" where the run state and the session say "error"; the other two
    // words are the same everywhere.
    const status = outcome.status === "failed" ? "error" : outcome.status;
    expect(runState.getSnapshot(child.childSessionId)).toMatchObject({ status, error: outcome.error });
    expect(getSession(child.childSessionId)).toMatchObject({ status, ...(outcome.error && { error: outcome.error }) });
  }
  const orphan = { ...task(async () => ({ content: "" })), parentSessionId: "gone" };
  // A missing parent is found while the child is prepared, before there is an outcome to report
  // it, so the dispatch itself throws.
  expect(() => runtime().dispatchBackground(orphan)).toThrow('session "gone" not found');
});

it("stops a child in the background by the caller's signal and by its own run", async () => {
  const untilStopped = ({ signal }: SubagentCompletion) =>
    new Promise<never>((_, reject) => {
      // A signal that is already aborted fires no further event. Without this check the first case
      // below would wait forever.
      if (signal?.aborted) reject(signal.reason);
      signal?.addEventListener("abort", () => reject(signal.reason));
    });
  const stopped = AbortSignal.abort(createAbortError());
  expect(await runtime().dispatchBackground({ ...task(untilStopped), signal: stopped }).outcome).toEqual({
    status: "aborted",
  });
  const child = runtime().dispatchBackground(task(untilStopped));
  // No signal came from the caller here, so the stop can reach the work only through the one that
  // the run itself supplies.
  runState.abortRun(child.childSessionId);
  expect(await child.outcome).toEqual({ status: "aborted" });
});

it("keeps a finished answer when its session can no longer be stored", async () => {
  const warn = vi.spyOn(logger, "warn").mockReturnValue(undefined);
  const child = runtime().dispatchBackground(
    task(async ({ session }) => {
      // A folder in place of the metadata file makes the next write fail. It is put there during
      // the work, after "running" was stored, so that just the final status is hit.
      const meta = join(projectPath, ".brimel", "sessions", `${session.id}.meta.json`);
      rmSync(meta);
      mkdirSync(meta);
      return { content: "查完了" };
    }),
  );
  expect(await child.outcome).toEqual({ status: "completed", content: "查完了" });
  expect(runState.getSnapshot(child.childSessionId)?.status).toBe("completed");
  expect(warn).toHaveBeenCalled();
});

it("forks a conversation at a message and leaves the source alone", () => {
  for (const id of ["m1", "m2", "m3"]) addMessage(parent.id, { id, role: "user", content: id, createdAt: 1 });
  const fork = forkSession({ sourceSessionId: parent.id, branchFromMessageId: "m2" });
  expect(fork).toMatchObject({
    parentId: parent.id,
    branchFromMessageId: "m2",
    sessionRole: "fork",
    agentName: "writer",
  });
  // The branch message itself belongs to the fork: m2 has index 1, so the first two messages are
  // copied and m3 is left out.
  expect(fork.messages).toEqual(parent.messages.slice(0, 2));
  // Editing the fork's message must not show in the parent, which proves that messages are copied
  // and not shared.
  if (fork.messages[0]) fork.messages[0].content = "改过";
  expect(parent.messages[0]?.content).toBe("m1");

  // `forkSession` has attached the fork already; a second time must not add a duplicate.
  attachChild(parent, fork.id);
  expect(parent.children).toEqual([fork.id]);
  expect(() => forkSession({ sourceSessionId: parent.id, branchFromMessageId: "m9" })).toThrow(
    'branch message "m9" not found',
  );
  // The unknown message is noticed before a session is created, so the parent gains no child.
  expect(parent.children).toEqual([fork.id]);
});
