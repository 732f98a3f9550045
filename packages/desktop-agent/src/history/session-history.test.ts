/*
 * Runs the history methods on a test runtime with a project folder on disk and a generate function
 * that the tests can script. The first two tests follow a skill call into a continuation, a fork
 * and a summary; the others compact by hand and look at the context state and the refusals. The
 * tests share one variable for the runtime, which is replaced before each of them.
 */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SessionMessage } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type AgentRuntimeInTest, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { addMessage, evictSession, loadSession } from "../sessions/session-store";
import { createSkillRunState, serializeSkillRunState } from "../skills/skill-run-state";

let test: AgentRuntimeInTest;
beforeEach(() => {
  test = startAgentRuntime();
});
afterEach(() => test.close());

/**
 * An id is made from its content, so an expected value can name a message directly; the same text
 * said twice would give two messages one id.
 */
const say = (content: string, more: Partial<SessionMessage> = {}) =>
  addMessage(test.leader.id, { id: `m-${content}`, role: "user", content, createdAt: 1, ...more });
/**
 * Odd numbers are the user's and even ones the assistant's.
 */
const converse = (count: number) => {
  for (let at = 1; at <= count; at++) say(`第${at}句`, { role: at % 2 ? "user" : "assistant" });
};
const contents = (session?: { messages: readonly SessionMessage[] }) => session?.messages.map(({ content }) => content);
const sessionFile = (ending: string) => join(test.projectPath, ".brimel", "sessions", test.leader.id + ending);

/** As the next start of the application finds it. */
function stored() {
  // Dropping the cached session first makes the load read the files.
  evictSession(test.leader.id);
  return loadSession(test.leader.id, test.projectPath);
}

it("records where a session stood when the author calls a skill, and goes on from there in a fork", async () => {
  const { runtime, leader, projectPath } = test;
  const folder = join(projectPath, ".brimel", "skills", "outline");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "SKILL.md"), "---\nname: outline\n---\n先列三幕。");
  // Three plain messages and the two below make five: three go into the summary, and the last two
  // stay as the tail.
  converse(3);
  say("现状", { kind: "session_state_note" });
  say("查过", { role: "tool", toolResults: [{ toolCallId: "c", toolName: "read_file", output: "查过" }] });

  await expect(runtime.executeSkillByName(leader.id, "gone")).rejects.toThrow('skill "gone" not found');
  expect(runtime.listContinuations(leader.id)).toEqual([]);
  const { outputs, continuation } = await runtime.executeSkillByName(leader.id, "outline", "写第二卷");
  expect(outputs[0]).toContain("先列三幕。");
  const { continuationId } = continuation;
  const workflowState = { activeSkill: "outline", checkpoints: [] };
  const summary = "user: 第1句\nassistant: 第2句\nuser: 第3句";
  expect(runtime.listContinuations(leader.id)).toMatchObject([{ continuationId, summary, workflowState }]);

  const { session: fork, ...restored } = runtime.restoreContinuation(leader.id, continuationId);
  expect(restored).toMatchObject({ sourceSessionId: leader.id, summary, workflowState });
  expect(fork).toMatchObject({ sessionRole: "fork", parentId: leader.id, status: "idle", permissionMode: "auto" });
  // Loaded afresh to show that the fork itself was stored; the tool message has lost its
  // toolResults on the way.
  evictSession(fork.id);
  expect(loadSession(fork.id, projectPath)?.messages).toEqual([
    { id: "m-现状", role: "user", content: "现状", createdAt: 1, kind: "session_state_note" },
    { id: "m-查过", role: "tool", content: "查过", createdAt: 1 },
  ]);
  expect(leader.children).toEqual([fork.id]);
  expect(leader.messages).toHaveLength(5);
  expect(() => runtime.restoreContinuation(leader.id, "gone")).toThrow("continuation not found");
});

it("hands a skill its own unfinished run, and says in a summary where it stopped", () => {
  const { runtime, leader, runState } = test;
  const references = [{ key: "a", path: "a.md", mode: "full", content: "甲" }];
  const run = createSkillRunState({
    skill: "outline",
    currentNodeId: "ask",
    completedNodeIds: ["read", "list"],
    resolvedReferences: references,
  });
  leader.skillRunState = serializeSkillRunState(run);
  runState.beginRun(leader.id);
  runState.markAborted(leader.id);

  expect(runtime.buildSkillContext(leader.id, "outline")).toMatchObject({
    runtime: { runStatus: "aborted" },
    summary: "Checkpoint: loop",
    resolvedReferences: references,
    skillRunState: { currentNodeId: "ask" },
  });
  // The stored run belongs to outline: another name does not get it, nor does a call whose first
  // argument is a list of artifacts.
  expect(runtime.buildSkillContext(leader.id, "another").skillRunState).toBeUndefined();
  expect(runtime.buildSkillContext(leader.id, ["artifact"]).skillRunState).toBeUndefined();

  converse(3);
  // Keeping two of three messages leaves the first for the summary; there is no line for a pending
  // action, as the run has none.
  expect(runtime.compactSession(leader.id, 2, run).summary).toBe(
    "user: 第1句\nResumable skill: outline\nCurrent node: ask\nCompleted nodes: read, list",
  );
  expect(leader.messages).toHaveLength(3);
});

it("deletes nothing when the author has a conversation summarised, and only the rest is told word by word", async () => {
  const { runtime, leader, generate, events } = test;
  // Six messages are all kept as recent, so there is nothing to summarise and the model is not
  // asked; the seventh pushes the first one out.
  converse(6);
  expect(await runtime.manualCompactSession(leader.id)).toEqual({ ok: false, error: "agent.compactNothing" });
  expect(generate).not.toHaveBeenCalled();

  say("第7句");
  generate.mockResolvedValueOnce(says("前情提要"));
  expect(await runtime.manualCompactSession(leader.id)).toEqual({ ok: true });
  expect(events).toEqual([{ sessionId: leader.id, type: "compaction", data: { compactedCount: 1 } }]);
  const session = stored();
  expect(contents(session)).toEqual(["第1句", "第2句", "第3句", "第4句", "第5句", "第6句", "第7句"]);
  const counts = { compactionCount: 1, totalCompactedMessages: 1 };
  expect(session?.contextState).toMatchObject({
    ...counts,
    compactedSummary: "前情提要",
    compactedThrough: "m-第1句",
  });

  // The next request carries the summary in its cache config and leaves out the message it covers.
  generate.mockResolvedValueOnce(says("接着说"));
  await runtime.sendMessage({ sessionId: leader.id, content: "第8句", abortSignal: new AbortController().signal });
  const [request] = generate.mock.lastCall ?? [];
  expect(request).toMatchObject({ cacheConfig: { compactedSummary: "前情提要" } });
  expect(request?.messages.map(({ content }) => content)).toEqual(expect.arrayContaining(["第2句", "第7句", "第8句"]));
  expect(request?.messages.map(({ content }) => content)).not.toContain("第1句");
});

it("forgets the summary when the conversation is cut off above its end", async () => {
  const { runtime, leader } = test;
  // Nine messages with six kept put the end of the summary at the third. Cutting from the fourth
  // leaves that message in place; cutting from the third removes it, and the summary would then
  // tell of something no longer said.
  converse(9);
  expect(await runtime.manualCompactSession(leader.id)).toEqual({ ok: true });
  runtime.truncateSessionFromMessage(leader.id, "m-第4句");
  expect(stored()?.contextState).toMatchObject({ compactedThrough: "m-第3句" });
  runtime.truncateSessionFromMessage(leader.id, "m-第3句");
  expect(stored()?.contextState).not.toHaveProperty("compactedSummary");
});

it("cuts hard when even the summary and the last messages would not fit into the window", async () => {
  const { runtime, leader } = test;
  // Each message has 8,001 characters. The model's summary covers the first two, but six long ones
  // do not fit into the window, so the hard cut takes the third to the sixth as well and two
  // remain.
  for (let at = 1; at <= 8; at++) say(`${at}${"长".repeat(8000)}`);
  expect(await runtime.manualCompactSession(leader.id, { windowTokens: 40_000 })).toEqual({ ok: true });
  expect(leader.messages).toHaveLength(8);
  expect(leader.contextState?.compactedThrough).toMatch(/^m-6长/);
  expect(leader.contextState?.compactedSummary).toMatch(/^好的\n\nuser: 3长/);
});

it("leaves a conversation alone that went on while it was summarised", async () => {
  const { runtime, leader, generate } = test;
  converse(8);
  // Three ways to go on: a message is added, one is cut off, or a turn begins.
  const interruptions = [
    () => say("后台任务完成了"),
    () => void runtime.truncateSessionFromMessage(leader.id, "m-第8句"),
    () => {
      leader.status = "running";
    },
  ];
  for (const interrupt of interruptions) {
    generate.mockImplementationOnce(async () => {
      interrupt();
      return says("前情提要");
    });
    expect(await runtime.manualCompactSession(leader.id)).toEqual({ ok: false, error: "agent.compactBusy" });
  }
  expect(leader.contextState).toBeUndefined();
  // The last interruption left the session running, so this call is refused before the model is
  // asked and the count stays at three.
  expect(await runtime.manualCompactSession(leader.id)).toEqual({ ok: false, error: "agent.compactBusy" });
  expect(generate).toHaveBeenCalledTimes(interruptions.length);
});

it("changes nothing when no model writes a summary or the disk refuses it, and says why", async () => {
  const { runtime, leader, generate } = test;
  converse(8);
  const { updatedAt } = leader;
  generate.mockRejectedValueOnce(new Error("fetch failed"));
  const refusal = (reason: string) => ({ ok: false, error: expect.stringContaining(`agent.compactFailed: ${reason}`) });
  expect(await runtime.manualCompactSession(leader.id)).toEqual(refusal("fetch failed"));

  // A folder in the place of the file makes the write fail. The expected reason is just the E with
  // which Node's system error codes start, as the code itself may differ between platforms.
  rmSync(sessionFile(".meta.json"));
  mkdirSync(sessionFile(".meta.json"));
  expect(await runtime.manualCompactSession(leader.id)).toEqual(refusal("E"));
  expect(leader).toMatchObject({ updatedAt, contextState: undefined });
});
