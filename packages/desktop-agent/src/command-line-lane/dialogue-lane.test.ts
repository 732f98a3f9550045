/*
 * Tests the command-line lane with a `runTurn` supplied by each test, so no command-line agent is
 * started. They follow a turn from session messages to the request, then from the reply and its
 * tool calls back to session messages, with metering on the side. The last table checks how errors
 * are sorted for the ledger.
 */
import { ProtocolHttpError, ProtocolTimeoutError, setBudgetGate } from "@tessary/model-protocols";
import type { SessionMessage } from "@tessary/shared-contracts";
import { afterEach, expect, it, test, vi } from "vitest";
import type { BridgeTurnOptions } from "../contracts/command-line-lane";
import { type CommandLineLaneNeeds, createCommandLineLane } from "./dialogue-lane";
import { classifyBridgeTurnError } from "./turn-failures";
import { sessionMessagesToWire } from "./wire-messages";

const message = (fields: Partial<SessionMessage>): SessionMessage => ({
  id: "m",
  role: "user",
  content: "",
  createdAt: 0,
  ...fields,
});

/**
 * Runs one turn with a single user message and no tools. `options` is spread last, so a test can
 * replace any of these defaults.
 */
function say(needs: CommandLineLaneNeeds, options: Partial<BridgeTurnOptions> = {}) {
  return createCommandLineLane(needs).runBridgeExecutor({
    sessionId: "s",
    projectPath: "/novel",
    messages: [message({ content: "写" })],
    systemPrompt: "",
    tools: [],
    sessionKey: "dialogue:s",
    abort: new AbortController().signal,
    onMessage: () => undefined,
    ...options,
  });
}

// The gate is set for the whole module; a refusal left behind would block the turns of later
// tests.
afterEach(() => setBudgetGate(() => ({ allowed: true })));

it("tells the conversation without unanswered calls, and pictures as notes", () => {
  const call = (id: string) => ({ id, name: "search", arguments: "{}" });
  const image = { path: "a.png", b64hash: "0" };
  const result = { toolCallId: "1", toolName: "search", output: "有" };
  // Only call 1 has a result. Call 2 is dropped from its message, and the last message loses its
  // `toolCalls` key altogether because call 3 was its only one. The reasoning is left out, and
  // each of the two pictures becomes a note of its own.
  expect(
    sessionMessagesToWire([
      message({ content: "看", images: [image, image] }),
      message({ role: "assistant", toolCalls: [call("1"), call("2")], reasoning: "…" }),
      message({ role: "tool", content: "有", toolResults: [result] }),
      message({ role: "assistant", content: "好", toolCalls: [call("3")] }),
    ]),
  ).toEqual([
    { role: "user", content: `看${"\n[图片附件：本通道暂不支持图片输入，已省略]".repeat(2)}` },
    { role: "assistant", content: "", toolCalls: [call("1")] },
    { role: "tool", toolCallId: "1", content: "有" },
    { role: "assistant", content: "好" },
  ]);
});

it("puts settings and summary ahead of the messages, and gives the skill to the turn", async () => {
  const runTurn = vi.fn(async () => ({ text: "好" }));
  const activeSkill = { permission: "readonly" as const };
  await say(
    { runTurn },
    { pinnedContent: "主角：沈砚", compactedSummary: "约好写三章", activeSkill, behaviorMode: "plan" },
  );
  // Settings and summary each come as a user message followed by an assistant one, so the roles
  // still alternate when the real message arrives. Plan mode shows up as the "suggest" permission
  // together with the duty to present a result.
  expect(runTurn).toHaveBeenCalledWith(
    expect.objectContaining({
      messages: [
        { role: "user", content: expect.stringContaining("主角：沈砚") },
        expect.objectContaining({ role: "assistant" }),
        { role: "user", content: expect.stringContaining("约好写三章") },
        expect.objectContaining({ role: "assistant" }),
        { role: "user", content: "写" },
      ],
      activeSkill,
      permissionMode: "suggest",
      requirePresentResult: true,
    }),
  );
});

it("meters each turn once, and starts none when the budget is used up", async () => {
  const usageSink = vi.fn();
  // A count of 0 is a real value and must be recorded as 0, not treated as missing.
  await say({ runTurn: async () => ({ text: "好", usage: { promptTokens: 0 } }), usageSink });
  // Status 402 counts as "quota". The message of 600 characters is cut to 500 for the ledger,
  // while the caller still receives the original error.
  const fail = () => Promise.reject(new ProtocolHttpError("x".repeat(600), 402));
  await expect(say({ runTurn: fail, usageSink })).rejects.toMatchObject({ status: 402 });
  expect(usageSink.mock.calls).toMatchObject([
    [{ success: true, inputTokens: 0, protocol: "antigravity-cli", keyId: "default" }],
    [{ success: false, errorKind: "quota", errorMessage: "x".repeat(500) }],
  ]);

  setBudgetGate(() => ({ allowed: false, spentCny: 10, hardCapCny: 10 }));
  const runTurn = vi.fn();
  await expect(say({ runTurn, usageSink })).rejects.toMatchObject({ name: "BudgetExceededError" });
  expect(runTurn).not.toHaveBeenCalled();
  // The count stays at two: a turn that the budget refused never ran, so it is not metered.
  expect(usageSink).toHaveBeenCalledTimes(2);
});

// One throwing function serves as the usage sink, the delta listener and the notice listener; none
// of these failures may cost the author the reply.
it("goes on when those who listen fail", async () => {
  const fail = () => {
    throw new Error("listener");
  };
  const produced = await say(
    {
      async runTurn({ onDelta, onPhase, onToolCall }) {
        onDelta?.({ type: "text", delta: "好" });
        onPhase({ kind: "sendback" });
        onToolCall({ toolId: "search", ok: false });
        return { text: "好" };
      },
      usageSink: fail,
    },
    { emitDelta: fail, onNotice: fail },
  );
  // The failed call named neither arguments nor an error, so "{}" and a general error text fill
  // the gaps. The call and its result come before the final text.
  expect(produced).toMatchObject([
    { role: "assistant", toolCalls: [{ name: "search", arguments: "{}" }] },
    { role: "tool", content: "Error: 工具调用失败" },
    { role: "assistant", content: "好" },
  ]);
});

/**
 * Puts the error under `depth` layers of `cause`: a depth of 2 gives outer, outer, then the error
 * itself.
 */
const wrapped = (error: Error, depth: number): Error =>
  depth === 0 ? error : new Error("outer", { cause: wrapped(error, depth - 1) });

// An aborted turn is "abort" whatever the error was. `fetch` reports a failed connection as a
// TypeError, which is why that type means "network". The search through `cause` is limited: the
// error is found under 3 layers but no longer under 6.
test.each([
  [new Error("gone"), true, "abort"],
  [new ProtocolHttpError("no", 408), false, "timeout"],
  [new ProtocolHttpError("no", 418), false, "other"],
  [new ProtocolTimeoutError("late"), false, "timeout"],
  [wrapped(new TypeError("x"), 3), false, "network"],
  [wrapped(new TypeError("x"), 6), false, "other"],
])("%s counts in the ledger as its kind (%#)", (error, isAborted, kind) => {
  expect(classifyBridgeTurnError(error, isAborted)).toBe(kind);
});
