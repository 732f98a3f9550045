/*
 * Checks createLlmNode together with the real prompt loading and retry code; only the model call
 * is faked. A prompt file is written to a temporary folder, and the judge helper starts a node
 * with a queue of replies. The tests cover a repaired reply, two failures, an abort and a skipped
 * node.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { DEFAULT_PROMPTS_DIR, setPromptsBaseDir } from "../model-calls/agent-prompts";
import { createAbortError } from "../runs/abort";
import type { ModelPiece } from "./ask-for-json";
import { createLlmNode, type ModelNodeSetting } from "./model-node";

const folder = mkdtempSync(join(tmpdir(), "prompts-"));
// The file's name has to match the role that judge gives its node, and the folder must be set
// before a node runs.
beforeAll(() => {
  writeFileSync(join(folder, "judge-agent.yaml"), "system: 你审稿\nuser: 审读 {{draft}}\n");
  setPromptsBaseDir(folder);
});
// The prompts folder is a module-wide setting, so it is put back before the temporary one is
// deleted.
afterAll(() => {
  setPromptsBaseDir(DEFAULT_PROMPTS_DIR);
  rmSync(folder, { recursive: true });
});

const run = { artifacts: { text: "夜雨" } } as unknown as RunSnapshot;

/**
 * Replies are used up in order, one for each model call, and an Error stands for a failed call.
 * The result is a promise not yet awaited, so a test can expect a rejection.
 */
function judge(replies: (string | Error)[], more: Partial<ModelNodeSetting> = {}) {
  const pieces: ModelPiece[] = [];
  const generate = vi.fn<GenerateFunction>(async ({ onDelta }) => {
    const reply = replies.shift() ?? "";
    // Pieces are sent before the reply or the throw, so a failed attempt has streamed as well.
    for (const type of ["reasoning", "tool", "text"] as const) onDelta?.({ type, delta: type });
    if (reply instanceof Error) throw reply;
    return { content: reply, finishReason: "stop" };
  });
  const node = createLlmNode(
    {
      nodeId: "judge-node",
      role: "judge-agent",
      contract: {} as ModelNodeSetting["contract"],
      buildPrompt: ({ artifacts }) => ({ draft: String(artifacts.text) }),
      // JSON.parse throws on a reply that is not JSON, which is what sets off the second attempt.
      parseOutput: (content) => ({ stateKey: "verdict", artifact: JSON.parse(content) }),
      ...more,
    },
    { generate, taskType: "route-judge", fallbacks: [], onDelta: (piece) => pieces.push(piece) },
  );
  return { generate, pieces, result: node.run({ requirement: "", run }) };
}

it("tells the model what was wrong with its reply, and asks once more", async () => {
  const { generate, pieces, result } = judge(["好的", '{"ok":true}']);
  expect(await result).toEqual({ stateKey: "verdict", artifact: { ok: true } });

  const [first, second] = generate.mock.calls.map(([call]) => call);
  expect(first).toMatchObject({ systemPrompt: "你审稿", tools: [], taskType: "route-judge" });
  expect(first).not.toHaveProperty("fallbacks");
  expect(first?.messages.map(({ content }) => content)).toEqual(["审读 夜雨"]);
  // The second call repeats the prompt and adds a message that quotes the parse error.
  expect(second?.messages.map(({ content }) => content)).toEqual([
    "审读 夜雨",
    expect.stringMatching(/^你上次的输出无法解析为有效 JSON（错误：.*好的.*）。请只输出符合契约的纯 JSON 对象，不要/),
  ]);

  // Each of the two calls sends three pieces, but the "tool" piece is not passed on, which leaves
  // four.
  expect(pieces.map(({ channel }) => channel)).toEqual(["reasoning", "text", "reasoning", "text"]);
  const ids = pieces.map(({ messageId }) => messageId);
  // Both pieces of an attempt share a message id, and the second attempt gets a new one, so the
  // two replies can be told apart.
  expect([ids[0] === ids[1], ids[1] === ids[2], ids[2] === ids[3]]).toEqual([true, false, true]);
});

it("ends with an error that names node and reason after two failures", async () => {
  // The message names the last error, "no credit", and not the first.
  const { generate, result } = judge([new Error("429"), new Error("no credit")]);
  expect(await result).toEqual({
    stateKey: "judge-node",
    artifact: {
      error: true,
      nodeId: "judge-node",
      role: "judge-agent",
      message: 'LLM node "judge-node" failed after 2 attempts: no credit',
    },
  });
  expect(generate).toHaveBeenCalledTimes(2);
  // Nothing was wrong with a reply that never came.
  expect(generate.mock.lastCall?.[0].messages).toHaveLength(1);
});

it("neither repeats nor swallows an abort", async () => {
  // The error has to come out as a rejection, unlike other failures, so that the chain can tell an
  // abort from a failed node.
  const { generate, result } = judge([createAbortError()]);
  await expect(result).rejects.toMatchObject({ name: "AbortError" });
  expect(generate).toHaveBeenCalledOnce();
});

it("asks nothing when there is nothing to do", async () => {
  const idle = judge([], { shouldSkip: () => true });
  expect(await idle.result).toEqual({
    stateKey: "judge-node",
    artifact: { skipped: true, nodeId: "judge-node", role: "judge-agent" },
  });
  // A skipResult of the node's own replaces the default artifact, including its state key.
  const skipResult = () => ({ stateKey: "verdict", artifact: "none" });
  expect(await judge([], { shouldSkip: () => true, skipResult }).result).toEqual(skipResult());
  expect(idle.generate).not.toHaveBeenCalled();
});
