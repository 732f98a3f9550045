/*
 * Exercises the ways to shorten a conversation: a summary by a model, the fallback when that
 * fails, the hard cut without a model, and the split into transcript and tail. Small builders make
 * the messages, and a mocked `Summarizer` plays the model, so that each test decides what it
 * answers or whether it fails.
 */
import type { SessionMessage } from "@tessary/shared-contracts";
import fc from "fast-check";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Summarizer } from "../contracts/model-call";
import { logger } from "../runs/logger";
import { compactConversation, compactConversationHardCut } from "./hard-cut";
import { FALLBACK_MAX_CHARS, sanitizeMessages } from "./segmented-fallback";
import { compactWithSummarization, MAX_SUMMARY_CHARS, serializeForSummarization } from "./summary-compaction";

const { signal: abort } = new AbortController();
/**
 * The content doubles as the id, so messages with equal text also have equal ids. `more` is spread
 * last and may replace any field.
 */
const message = (role: SessionMessage["role"], content: string, more: Partial<SessionMessage> = {}) => {
  return { id: content, role, content, createdAt: 0, ...more };
};
const user = (content: string) => message("user", content);
const calling = (content: string, ...names: string[]) =>
  message("assistant", content, { toolCalls: names.map((name) => ({ id: name, name, arguments: "{}" })) });
/**
 * The tool's name serves as the call id here and in `calling`, which is what pairs a result with
 * its call.
 */
const result = (toolName: string, output: string) =>
  message("tool", output, { toolResults: [{ toolCallId: toolName, toolName, output }] });
const conversation = (length: number) => Array.from({ length }, (_, place) => user(`第${place}句`));

beforeEach(() => {
  // Failures are provoked on purpose below; the mocks keep them out of the log.
  for (const level of ["warn", "error"] as const) vi.spyOn(logger, level).mockReturnValue(undefined);
});
afterEach(() => {
  vi.restoreAllMocks();
});

describe("a summary by a model", () => {
  it("stands for everything but the last messages and the earlier summary", async () => {
    const generate = vi.fn<Summarizer>(async () => ({ content: "新摘要" }));
    const messages = conversation(10);
    const compaction = await compactWithSummarization(messages, { existingSummary: "旧摘要", generate, abort });
    // Of ten messages the last six stay and four are summarised, together with the earlier
    // summary, in a single request.
    expect(compaction).toMatchObject({ summary: "新摘要", compactedCount: 4, retainedMessages: messages.slice(4) });
    expect(generate.mock.calls[0]?.[0]).toMatchObject([
      {
        role: "user",
        content: [
          "[Previous summary]\n旧摘要\n",
          "[New messages to incorporate into the summary]\n",
          "user: 第0句\nuser: 第1句\nuser: 第2句\nuser: 第3句",
        ].join("\n"),
      },
    ]);
  });

  it("asks no model when a call and its result would be all there is to summarise", async () => {
    // Seven messages, of which the last six would begin with a result whose call lies before them.
    // Nothing is compacted, and the old summary comes back as it was.
    const messages = [calling("", "search"), result("search", ""), ...conversation(5)];
    const generate = vi.fn<Summarizer>();
    expect(await compactWithSummarization(messages, { existingSummary: "旧", generate, abort })).toEqual({
      summary: "旧",
      retainedMessages: messages,
      compactedCount: 0,
      estimatedSavedTokens: 0,
    });
    expect(generate).not.toHaveBeenCalled();
  });

  it("is cut when it is far too long", async () => {
    const generate: Summarizer = async () => ({ content: "x".repeat(600_000) });
    const { summary } = await compactWithSummarization(conversation(7), { generate, abort });
    // The marker is added after the cut, so the whole is slightly longer than `MAX_SUMMARY_CHARS`.
    expect(summary).toBe(`${"x".repeat(MAX_SUMMARY_CHARS)}\n[... summary truncated to fit budget]`);
    expect(MAX_SUMMARY_CHARS).toBe(525_000);
  });

  it("sees what tools were called for, and only the beginning of what they gave", () => {
    // One character over the limit: the first output is cut to 500 and reports its full length,
    // while the second, with exactly 500, passes whole.
    const long = "x".repeat(501);
    const messages = [calling("", "read_file", "search"), result("read_file", long), result("search", long.slice(1))];
    expect(serializeForSummarization([...messages, calling("好", "search")])).toBe(
      [
        "assistant: [called tools: read_file, search]",
        `tool: [read_file] returned content (501 chars, truncated): ${long.slice(1)}...`,
        `tool: [search]: ${long.slice(1)}`,
        "assistant: 好\n[called tools: search]",
      ].join("\n"),
    );
  });
});

describe("when the summary fails", () => {
  // 62 messages with distinct ends, so that the test can tell the kept ends from the middle. The
  // line break in the first must come out as a space.
  const history = [user("写一部\n长篇"), ...conversation(60), user("只改第三章")];

  it("asks for the middle alone and keeps the ends and the earlier summary", async () => {
    // The first request, for the whole, fails; the second, for the middle alone, succeeds.
    const generate = vi.fn<Summarizer>().mockRejectedValueOnce(new Error("too long"));
    generate.mockResolvedValueOnce({ content: "- 中段" });
    const options = { existingSummary: "旧摘要", generate, abort, preserveRecent: 0 };
    const { summary, compactedCount } = await compactWithSummarization(history, options);

    expect(compactedCount).toBe(history.length);
    expect(summary).toMatch(/^\[Previous summary\]\n旧摘要\n\n.*\n\[USER\] 写一部 长篇\n/);
    expect(summary).toContain("\n- 中段\n");
    expect(summary).toMatch(/\[USER\] 只改第三章$/);
    expect(summary).not.toContain("第30句");
  });

  it("does without a model, within its bounds", async () => {
    const generate = vi.fn<Summarizer>().mockRejectedValue(new Error("offline"));
    // With six of the 3,000 messages kept, the last one to be compacted has index 2993, which is
    // why that number must appear below. The long earlier summary counts towards the bound too.
    const long = Array.from({ length: 3_000 }, (_, place) => user(`${place}:${"长".repeat(500)}`));
    const options = { existingSummary: "旧".repeat(500_000), generate, abort };
    const { summary } = await compactWithSummarization(long, options);
    expect(summary.length).toBeLessThanOrEqual(FALLBACK_MAX_CHARS);
    expect(summary).toContain(" messages truncated ...]");
    expect(summary).toContain("[USER] 2993:");
    // One try for the whole and one for the middle, then no more.
    expect(generate).toHaveBeenCalledTimes(2);
  });

  it("tells each message in one short line", () => {
    const messages = [
      user("一\n二"),
      calling("", "search"),
      calling("找\n找", "search", "read_file"),
      result("search", "x"),
    ];
    // Each emoji takes two UTF-16 units, so the 75 that remain are 150 units.
    expect(sanitizeMessages([...messages, message("assistant", "😀".repeat(100))]).split("\n")).toEqual([
      "[USER] 一 二",
      "[ASSISTANT] [tools: search]",
      "[ASSISTANT] 找 找 [tools: search, read_file]",
      "[TOOL] called search",
      `[ASSISTANT] ${"😀".repeat(75)}`,
    ]);
  });
});

describe("the hard cut", () => {
  const cut = (messages: SessionMessage[], more = {}) =>
    compactConversationHardCut({ messages, contextWindowTokens: 1_000_000, ...more });

  it("keeps the end of the conversation and puts unanswered calls into the summary", () => {
    // By default the last two of the five messages would stay. The last is an unanswered call, so
    // it moves to the end of the transcript: three and one make four compacted, and one message is
    // left.
    const messages = [...conversation(4), calling("查", "search")];
    expect(cut(messages, { existingSummary: " 旧 " })).toEqual({
      messages: messages.slice(3, 4),
      summary: "旧\n\nuser: 第0句\nuser: 第1句\nuser: 第2句\nassistant: 查",
      compactedCount: 4,
    });
    // A lone unanswered call stays, because the cut never goes below one message once it has one
    // to keep.
    expect(cut([calling("查", "search")]).messages).toHaveLength(1);
    // The floor of six lifts the default of two; in the next line the wish for ten is above the
    // floor and wins.
    expect(cut(conversation(9), { reasoningRoundTripRequired: true }).messages).toHaveLength(6);
    expect(cut(conversation(12), { reasoningRoundTripRequired: true, preserveLast: 10 }).messages).toHaveLength(10);
  });

  it("bounds the summary by the window", () => {
    const text = "0123456789".repeat(100);
    // Both messages stay, so the summary is the earlier text alone: 1,000 characters against a
    // budget of 875. Its first 60 percent (525) and last 30 percent (262, rounded down) are kept
    // around the marker.
    const { summary } = cut([user("x"), user("y")], { existingSummary: text, contextWindowTokens: 1_000 });
    expect(summary).toBe(
      `${text.slice(0, 525)}\n[... 硬截断摘要中段省略（1000 字符 → 875 预算）...]\n${text.slice(-262)}`,
    );
  });

  it("never keeps a result without its call, nor loses count", () => {
    // Whole turns are drawn, not single messages, so that a result always follows its call; the
    // last kind is a call left unanswered.
    const turn = fc.constantFrom(
      [user("问")],
      [message("assistant", "答")],
      [calling("查", "a", "b"), result("a", "1"), result("b", "2")],
      [calling("查", "a")],
    );
    fc.assert(
      fc.property(fc.array(turn), fc.nat(8), (turns, preserveLast) => {
        const messages = turns.flat();
        const kept = cut(messages, { preserveLast });
        expect(kept.messages[0]?.role).not.toBe("tool");
        expect(kept.compactedCount + kept.messages.length).toBe(messages.length);
        // A single kept message may still carry calls, hence the condition.
        if (kept.messages.length > 1) expect(kept.messages.at(-1)?.toolCalls).toBeUndefined();
      }),
    );
  });
});

it("cuts a conversation into transcript and tail, which never overlap", () => {
  const [messages, sessionId] = [conversation(3), "s"];
  expect(compactConversation({ sessionId, messages })).toEqual({
    sessionId,
    summary: "user: 第0句",
    tail: messages.slice(1),
  });
  // Asking for more than there is keeps everything and leaves the transcript empty; asking for
  // none leaves the tail empty.
  expect(compactConversation({ sessionId, messages, preserveLast: 5 })).toMatchObject({ summary: "", tail: messages });
  expect(compactConversation({ sessionId, messages, preserveLast: 0 }).tail).toEqual([]);
});
