/*
 * Drives the runtime's delegation methods against a mocked `generate` and reads the recorded calls
 * to see what a child was really sent. Each test starts a fresh runtime with three stub tools and
 * the real spawn_agent, and shapes its children with files written into the project. Replies
 * queued with the `Once` mocks are used up in order; a call with nothing queued gets the default
 * reply, which the expectations show as "好的". The prompt folder and the task slot resolver are set
 * for the whole module, so a test that changes them has to put them back.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChildAgentEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { z } from "zod";
import { type AgentRuntimeInTest, calls, says, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { cancelBgTasksForParent, getBgTaskRegistry } from "../background-tasks/task-registry";
import { spawnAgentTool } from "../built-in-tools/spawn-agent";
import type { GenerateReply } from "../contracts/model-call";
import { DEFAULT_PROMPTS_DIR, setPromptsBaseDir } from "../model-calls/agent-prompts";
import { setTaskSlotResolver } from "../model-calls/task-slots";
import { SpawnDepthExceededError } from "../runs/spawn-depth";
import { loadSession } from "../sessions/session-store";
import { toolRegistry } from "../tools/tool-registry";

let test: AgentRuntimeInTest;
beforeEach(() => {
  test = startAgentRuntime();
  for (const id of ["read_file", "write_file", "chapter_write"]) {
    const execute = async () => ({ title: id, output: `${id} 的结果` });
    toolRegistry.register({
      id,
      class: id === "read_file" ? "read" : "write",
      description: id,
      parameters: z.object({}),
      execute,
    });
  }
  toolRegistry.register(spawnAgentTool);
});
afterEach(() => test.close());

/**
 * Makes the folders on the way first, since paths such as ".brimel/agents/historian.md" are
 * nested; `join(file, "..")` is the folder that holds the file.
 */
function writeProjectFile(path: string, text: string) {
  const file = join(test.projectPath, path);
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, text);
}

/**
 * Counts as `Array.at` does: 0 is the first call and -1 the latest. A missing call throws here, so
 * callers can destructure the result without a check.
 */
const modelCall = (at: number) => {
  const [call] = test.generate.mock.calls.at(at) ?? [];
  if (!call) throw new Error("no such call");
  return call;
};
const toolIds = (at = -1) => modelCall(at).tools.map(({ id }) => id);

it("shapes a child by the project's definition of its role and tells its parent all that it does", async () => {
  const { runtime, leader, generate } = test;
  // The definition also lists a tool that nobody registered. It is dropped without an error, which
  // is why only read_file is expected in the model call.
  writeProjectFile(
    ".brimel/agents/historian.md",
    "---\ndescription: Knows the Tang dynasty.\ntools: [read_file, unknown_tool]\n---\n只依据史料作答。",
  );
  // Text and a tool call in one reply: the call makes the loop go round again, while the text
  // still counts towards the final answer.
  generate.mockResolvedValueOnce({ ...calls("read_file"), content: "先查史料。" });
  generate.mockImplementationOnce(async ({ onDelta }) => {
    onDelta?.({ type: "text", delta: "五更" });
    return says("五更前不得夜行。");
  });
  const events: ChildAgentEvent[] = [];
  const emitChildEvent = (event: ChildAgentEvent) => void events.push(event);
  // The answer joins both assistant texts with a blank line and leaves out the tool's result,
  // which is no assistant message.
  expect(await runtime.runSubagent(leader.id, "historian", "查清夜禁", { emitChildEvent })).toEqual({
    content: "先查史料。\n\n五更前不得夜行。",
  });

  const { systemPrompt, messages, lane, sessionId, modelRef } = modelCall(0);
  expect(systemPrompt).toMatch(/^只依据史料作答。\n\n---\n/);
  expect(messages[0]?.content).toBe("You are the **historian** agent. Knows the Tang dynasty.\n\n查清夜禁");
  expect(toolIds(0)).toEqual(["read_file"]);
  // `toEqual` passes over undefined keys, so this also checks that `modelRef` is unset: a role
  // defined this way brings no model choice of its own.
  expect({ lane, sessionId, modelRef }).toEqual({ lane: "background", sessionId: leader.children[0] });

  // The order matters to whoever draws the child's progress: each message follows the call that
  // made it, and the streamed delta precedes the full text of the same reply.
  expect(events.map(({ event }) => event.type)).toEqual(["started", "assistant", "tool", "delta", "assistant"]);
  expect(events[0]).toEqual({
    source: "subagent",
    role: "historian",
    sessionId: leader.children[0],
    depth: 1,
    event: { type: "started", data: {} },
  });
});

it("keeps the task in the child's sight when its history had to be cut", async () => {
  const { runtime, leader, generate } = test;
  const tooLong = Object.assign(new Error("maximum context length is 128000 tokens"), { code: "CONTEXT_OVERFLOW" });
  // Two rounds with a tool build up a history worth cutting. The third call fails as too long, and
  // the run goes on with default replies.
  generate.mockResolvedValueOnce(calls("read_file"));
  generate.mockResolvedValueOnce(calls("read_file"));
  generate.mockRejectedValueOnce(tooLong);
  await runtime.runSubagent(leader.id, "auditor", "核对第二卷的伏笔");

  // The request was the child's one user message, and the cut removed it. What is left is the last
  // tool round, so the task can reach the model only through the summary.
  const { messages, cacheConfig } = modelCall(-1);
  expect(messages.map(({ role }) => role)).toEqual(["assistant", "tool"]);
  expect(cacheConfig?.compactedSummary).toContain("核对第二卷的伏笔");
});

it("runs a role with a prompt file on the model that the author chose for its work", async () => {
  const { runtime, leader, generate, projectPath } = test;
  writeProjectFile("researcher-agent.yaml", "system: 你是考据编辑。\nuser: 考据：{{question}}");
  setPromptsBaseDir(projectPath);
  const first = { keyId: "k1", modelId: "m1" };
  const second = { keyId: "k2", modelId: "m2" };
  // Answers for the "dispatch" slot alone, so the expected model shows up only if the child asks
  // for that very slot.
  setTaskSlotResolver((slot) => (slot === "dispatch" ? { ...first, fallbacks: [second] } : undefined));
  const notice = { from: first, to: second, reason: "timeout", attempt: 1 };
  generate.mockImplementationOnce(async ({ onFallback }) => {
    onFallback?.(notice);
    return says("有夜禁。");
  });
  const events: ChildAgentEvent[] = [];
  try {
    // `spawnDepth` is the caller's depth. The child stands one below it, hence the 3 in the event
    // checked at the end.
    await runtime.runAgentWithExplicitSystem(
      leader.id,
      "researcher-agent",
      { question: "唐代夜禁" },
      { emitChildEvent: (event) => events.push(event), spawnDepth: 2, allowedTools: ["read_file"] },
    );
  } finally {
    // Both settings outlive the runtime. Left in place, they would make later tests read prompts
    // from this project's folder and run on this test's models.
    setPromptsBaseDir(DEFAULT_PROMPTS_DIR);
    setTaskSlotResolver(() => undefined);
  }
  expect(modelCall(0)).toMatchObject({ modelRef: first, taskType: "dispatch", fallbacks: [{ ref: second }] });
  expect(modelCall(0).systemPrompt).toMatch(/^你是考据编辑。\n\n---\n/);
  expect(modelCall(0).messages[0]?.content).toBe("You are the **researcher-agent** agent.\n\n考据：唐代夜禁");
  expect(toolIds(0)).toEqual(["read_file"]);
  // The first event is "started"; the fallback notice comes second because it is raised while the
  // first model call is still open.
  expect(events[1]).toMatchObject({ depth: 3, event: { type: "model-fallback", data: notice } });
});

it("refuses children below the fifth level", async () => {
  const { runtime, leader } = test;
  // The caller's depth plus one is the child's: 4 gives 5, which is still allowed, and 5 gives 6,
  // which is refused before the model is called.
  const fifth = runtime.runSubagent(leader.id, "a", "x", { spawnDepth: 4 });
  expect(await fifth).toEqual({ content: "好的" });
  const sixth = runtime.runSubagent(leader.id, "a", "x", { spawnDepth: 5 });
  await expect(sixth).rejects.toEqual(new SpawnDepthExceededError(6));
});

it("lets a child work on in the background, and has the leader report when it was asked to", async () => {
  const { runtime, leader, events, generate, projectPath } = test;
  const prompt = "查".repeat(300);
  const { taskId, childSessionId } = runtime.runSubagentBackground(leader.id, "historian", prompt, { notify: "wake" });
  // The call above returned before the child was done. The leader's own reply comes last in the
  // chain, so once it is there the child has ended and the leader has been woken.
  await vi.waitFor(() => expect(leader.messages.at(-1)).toMatchObject({ role: "assistant", content: "好的" }));

  const update = events.find(({ type }) => type === "bg-update");
  // The start time comes from the clock, so it is taken from the registry instead of being
  // guessed.
  const { startedAt } = getBgTaskRegistry().get(taskId) ?? {};
  const task = { taskId, role: "historian", childSessionId, digest: "查".repeat(120) };
  const data = { ...task, status: "completed", notify: "wake", startedAt };
  expect(update).toEqual({ sessionId: leader.id, type: "bg-update", data });
  expect(events[0]).toMatchObject({ sessionId: childSessionId, type: "child", data: { event: { type: "started" } } });
  expect(leader.messages.filter(({ kind }) => kind === "bg_completed_event")).toHaveLength(1);
  // Read back through the store with the project path: a background child keeps its request and
  // its answer, while a skill step leaves no messages behind.
  const child = loadSession(childSessionId, projectPath);
  expect(child?.messages.map(({ role }) => role)).toEqual(["user", "assistant"]);

  // Never answers by itself; it ends only when the abort event arrives.
  generate.mockImplementationOnce(
    ({ abort }) =>
      new Promise<GenerateReply>((_, reject) => abort.addEventListener("abort", () => reject(abort.reason))),
  );
  runtime.runSubagentBackground(leader.id, "historian", "查", { notify: "wake" });
  // The first child and the woken leader made two calls. Waiting for the third ensures that the
  // abort listener is in place, since an event fired earlier would go unheard and the call would
  // hang.
  await vi.waitFor(() => expect(generate).toHaveBeenCalledTimes(3));
  cancelBgTasksForParent(leader.id);
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ type: "bg-update", data: { status: "aborted" } }));
  // Still the one from the first child: a cancelled task adds no completion message, even with
  // `notify: "wake"`.
  expect(leader.messages.filter(({ kind }) => kind === "bg_completed_event")).toHaveLength(1);
  // Thrown by the call itself and not through a promise, so the expectation wraps a function
  // instead of using `rejects`.
  expect(() => runtime.runSubagentBackground("gone", "historian", "查")).toThrow('session "gone" not found');
});

it("runs a skill's instructions beside the conversation, without the tools that the step must not use", async () => {
  const { runtime, leader } = test;
  writeProjectFile(".brimel/skills/outline/SKILL.md", "---\nname: outline\ndescription: 列大纲\n---\n先列三幕。");
  writeProjectFile("chapters/001.md", "夜。");
  const result = await runtime.executeSkill("outline", { sessionId: leader.id, input: "写第二卷" });

  expect(result.outputs).toEqual(["好的"]);
  expect(modelCall(0).messages[0]?.content).toBe(
    "先列三幕。\n\nProject file structure:\nchapters/\n  001.md\n\nUser request:\n写第二卷",
  );
  expect(toolIds(0)).toContain("write_file");
  // The tool is registered before each test, so its absence shows that the step withheld it.
  expect(toolIds(0)).not.toContain("spawn_agent");
  expect(leader.messages).toEqual([]);
});
