/*
 * Drives prepareContext with conversations whose estimated size is known to the token, so that
 * each threshold can be met or missed on purpose. The model is a mock that answers "摘要", while the
 * compaction code behind it is the real one, except in the last test. The cases go from a request
 * that is left alone, through a summary, a hard cut and shortened tool answers, to the error that
 * ends the turn.
 */
import type { SessionMessage } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Summarizer } from "../contracts/model-call";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { createDefaultContextState } from "./context-state";
import { type PrepareContextInput, prepareContext } from "./prepare-context";
import * as compaction from "./summary-compaction";

beforeEach(() => {
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(logger, level).mockReturnValue(undefined);
});
afterEach(() => {
  vi.restoreAllMocks();
});

const MESSAGE_TOKENS = 10_000;
/**
 * Each message is estimated at exactly 10,000 tokens: 9,996 × 3.5 = 34,986 characters of text make
 * 9,996 tokens, and the frame of a message adds 4.
 */
const conversation = (length: number): SessionMessage[] =>
  Array.from({ length }, (_, place) => ({
    id: `m${place}`,
    role: "user",
    content: "x".repeat((MESSAGE_TOKENS - 4) * 3.5),
    createdAt: 0,
  }));

/**
 * The promise is handed back without being awaited, so that a test can also expect it to reject.
 */
const prepare = (messages: SessionMessage[], more: Partial<PrepareContextInput> = {}) => {
  const generate = vi.fn<Summarizer>(async () => ({ content: "摘要" }));
  const { signal: abort } = new AbortController();
  const input = { systemPrompt: "", messages, contextState: createDefaultContextState(), generate, abort, ...more };
  return { prepared: prepareContext(input), generate, input };
};

it("leaves a conversation alone that fits", async () => {
  const messages = conversation(94);
  const contextState = { ...createDefaultContextState(), compactedSummary: "早先" };
  const pinned = { id: "p", type: "custom", label: "设定", content: "甲", priority: 1, createdAt: 0, source: "auto" };
  const { prepared, generate } = prepare(messages, { contextState, pinnedContext: [pinned] });
  // 940,000 tokens of messages, 1 for the earlier summary and 5 for the pinned text stay below the
  // red line of 950,000, and with the reserve of 32,768 below the window of 1,000,000. The state
  // comes back as it was.
  expect(await prepared).toEqual({
    messages,
    contextState,
    compactionOccurred: false,
    compactedCount: 0,
    loadTokens: 94 * MESSAGE_TOKENS + 1 + 5,
    cacheConfig: { pinnedContent: "### 设定 [custom]\n甲", compactedSummary: "早先" },
  });
  expect(generate).not.toHaveBeenCalled();
});

// In the default window, 95 messages make 950,000 tokens, just the red line. 74 make 740,000,
// which the ratio of 1.3 raises to 962,000. 97 leave 30,000 free, less than the 32,768 reserved
// for the answer.
it.each([
  ["the red line is reached", 95, {}],
  [
    "the provider counts more than the estimate",
    74,
    { contextState: { ...createDefaultContextState(), tokenCalibrationRatio: 1.3 } },
  ],
  ["too little room is left for the answer", 97, { redlinePercent: 100 }],
])("summarises the older messages when %s", async (_, length, more) => {
  const messages = conversation(length);
  const { prepared, generate, input } = prepare(messages, more);
  expect(await prepared).toMatchObject({
    compactionOccurred: true,
    compactedCount: length - 6,
    loadTokens: 6 * MESSAGE_TOKENS + 1,
    cacheConfig: { compactedSummary: "摘要" },
    contextState: {
      ...input.contextState,
      compactedSummary: "摘要",
      compactionCount: 1,
      totalCompactedMessages: length - 6,
    },
  });
  expect((await prepared).messages).toEqual(messages.slice(-6));
  expect(generate).toHaveBeenCalledTimes(1);
  // The caller's state must stay as it was; the new count is found in the returned state alone.
  expect(input.contextState.compactionCount).toBe(0);
});

describe("six messages, which are never summarised", () => {
  it("stay at the red line", async () => {
    // 60,000 tokens are past 55% of the window, yet with the reserve they come to 92,768 and still
    // fit. With nothing older to summarise, the messages are returned whole.
    const { prepared } = prepare(conversation(6), { contextWindowTokens: 100_000, redlinePercent: 55 });
    expect(await prepared).toMatchObject({ compactionOccurred: false, compactedCount: 0 });
  });

  it("are cut when they leave no room for the answer", async () => {
    // Here the same 92,768 exceed the window of 90,000. No message is older than the last six, so
    // the model is not asked and the hard cut has to make room.
    const { prepared, generate } = prepare(conversation(6), { contextWindowTokens: 90_000 });
    const { messages, contextState } = await prepared;
    expect(messages.map(({ id }) => id)).toEqual(["m4", "m5"]);
    expect(contextState).toMatchObject({ compactionCount: 1, totalCompactedMessages: 4 });
    expect(contextState.compactedSummary).toContain("硬截断");
    expect(generate).not.toHaveBeenCalled();
  });

  it("lose the ends of their tool answers when nothing else makes room", async () => {
    // The second message stays as it is, while the first lends its fields to the assistant message
    // that calls the tool.
    const [question, ...earlier] = conversation(2);
    const call = { id: "c", name: "read_file", arguments: "{}" };
    const output = "灯".repeat(300_000);
    const messages: SessionMessage[] = [
      ...earlier,
      { ...question, id: "call", role: "assistant", content: "", createdAt: 0, toolCalls: [call] },
      {
        id: "answer",
        role: "tool",
        content: output,
        createdAt: 0,
        toolResults: [{ toolCallId: "c", toolName: "read_file", output }],
      },
    ];
    const { prepared } = prepare(messages, { contextWindowTokens: 128_000 });
    const answer = (await prepared).messages.at(-1)?.toolResults?.[0]?.output;
    // At least 10,000 characters of the answer must survive, followed by the note that the rest
    // was left out.
    expect(answer).toMatch(/^灯{10000,}\n（内容过长，后面的部分已略去。/);
  });

  it("end the turn when they still do not fit, as with a model that needs its reasoning back", async () => {
    const { prepared } = prepare(conversation(6), { contextWindowTokens: 90_000, thinkingKind: "kimi-k3" });
    // An estimate of 60,000 shows that all six messages were still there after the cut. None
    // carries a tool answer that could be shortened, so the error is all that remains.
    await expect(prepared).rejects.toMatchObject({
      name: "ContextWindowOverflowError",
      estimatedTokens: 60_000,
      message: expect.stringContaining("估算 60000 tokens + 回复预留 > 窗口 90000 tokens，红线 95%"),
    });
  });
});

it("goes on uncompacted after a failure, and stops for an abort", async () => {
  // The rejection holds for one call, so each of the two runs below gets its own.
  const compact = vi.spyOn(compaction, "compactWithSummarization").mockRejectedValueOnce(new Error("broken"));
  const messages = conversation(95);
  expect(await prepare(messages).prepared).toMatchObject({ messages, compactionOccurred: false });
  compact.mockRejectedValueOnce(createAbortError());
  await expect(prepare(messages).prepared).rejects.toMatchObject({ name: "AbortError" });
});
