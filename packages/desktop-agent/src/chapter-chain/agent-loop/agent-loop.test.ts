/*
 * Drives the agent loop with a scripted model and three small tools. `loopWith` answers model
 * calls with the given replies in turn and records the requests, so that a test can check both the
 * result and what the model was shown. Calls for a summary are answered and recorded apart, and so
 * use up no scripted reply. An `Error` among the replies plays a failed call; from there the tests
 * follow how the loop retries, gives up or shortens its conversation.
 */
import { StreamInterruptedError } from "@tessary/model-protocols";
import type { SessionMessage, ToolCallResult } from "@tessary/shared-contracts";
import { expect, it, vi } from "vitest";
import { z } from "zod";
import type { GenerateCall, GenerateFunction, GenerateReply } from "../../contracts/model-call";
import type { ToolDefinition } from "../../contracts/tool";
import { promptMessage } from "../ask-for-json";
import { type AgentLoopConfig, type AgentLoopDeps, makeAgentLoop, ToolLoopFuseError } from "./run-agent-loop";

const DONE = "<查完>";

/** `query` answers with what it was asked for, `broken` never works. */
const TOOLS: Record<string, ToolDefinition> = {
  query: toolOf("query", async (parameters) => JSON.stringify(parameters)),
  broken: toolOf("broken", async () => {
    // Rejects, whereas `refusing` returns a text that begins with "Error:". The loop has to count
    // both as failed.
    throw new Error("no index");
  }),
  refusing: toolOf("refusing", async () => "Error: 没有这一章"),
};

function toolOf(id: string, work: (parameters: unknown) => Promise<string>): ToolDefinition {
  const execute = async (parameters: unknown) => ({ title: id, output: await work(parameters) });
  return { id, class: "read", description: id, parameters: z.object({}), execute };
}

/**
 * `input` is the raw text of the arguments, as a model would send it, and may therefore be
 * malformed.
 */
function callOf(name: string, input = "{}"): ToolCallResult {
  return { id: crypto.randomUUID(), name, arguments: input };
}

type Reply = Partial<GenerateReply> | Error;

/** A loop whose model gives the replies in turn; summaries have their own answer. */
function loopWith(replies: Reply[], more: Partial<AgentLoopConfig & AgentLoopDeps> = {}) {
  const requests: GenerateCall[] = [];
  const summaries: GenerateCall[] = [];
  const generate: GenerateFunction = async (call) => {
    if (call.taskType === "context-summary") {
      summaries.push(call);
      return { content: "前情", finishReason: "stop" };
    }
    requests.push(call);
    // Once the script has run out, an empty reply follows. It calls no tool and thus ends the loop
    // with "turn_end".
    const reply = replies.shift() ?? {};
    // Other errors fail before the first delta. An interrupted stream sends its deltas first and
    // then breaks, which the test of a lost connection relies on.
    if (reply instanceof Error && !(reply instanceof StreamInterruptedError)) throw reply;
    for (const type of ["reasoning", "tool"] as const) call.onDelta?.({ type, delta: "…" });
    if (reply instanceof Error) throw reply;
    return { content: "", finishReason: "stop", ...reply };
  };
  // The empty marker is contained in every text: unless the loop skips it, a reply without a
  // marker would count as "stopped".
  const config = {
    toolIds: Object.keys(TOOLS),
    systemPrompt: "你是执笔人",
    stablePrefix: [promptMessage("任务卡")],
    stopMarkers: ["", DONE],
    maxRounds: 5,
    projectPath: "/novel",
  };
  const deps = { generate, nodeId: "draft-writer-agent", resolveTool: (id: string) => TOOLS[id] };
  // `more` goes into both arguments, so that a test can override a dependency or a setting in the
  // same way.
  return { run: makeAgentLoop({ ...deps, ...more }, { ...config, ...more }), requests, summaries };
}

const contentsOf = (messages: readonly SessionMessage[] = []) => messages.map(({ content }) => content);

it("looks things up until the model hands in its work", async () => {
  // Throws at every call: a failing listener must neither stop the loop nor change the outcome of
  // the tool call.
  const onToolCall = vi.fn(() => {
    throw new Error("window closed");
  });
  const onDelta = vi.fn();
  // The first arguments are an object wrapped into a JSON text, which gets unwrapped. `[1]` parses
  // but is no object, and `nobody` is not among the tools. Both are answered with an error text
  // that the model sees in round 2, and the loop goes on because the first call succeeded.
  const { run, requests } = loopWith(
    [
      {
        reasoning: "先查贺四",
        reasoningSignature: "sig",
        toolCalls: [callOf("query", '"{\\"name\\":\\"贺四\\"}"'), callOf("query", "[1]"), callOf("nobody")],
      },
      { content: `{"plan":"雨夜"}\n${DONE}` },
    ],
    { onToolCall, onDelta, sessionKey: "", fallbacks: [] },
  );
  const prior = promptMessage("上一轮");
  const result = await run({ userPrompt: "先做调查", priorMessages: [prior] });

  const malformed = 'Error: malformed arguments for tool "query"（无法解析为 JSON 对象，请修正后重发）：[1]';
  const researched = ["先做调查", "", '{"name":"贺四"}', malformed, 'Error: tool "nobody" not found'];
  expect(result).toMatchObject({ status: "stopped", rounds: 2, content: expect.stringContaining("雨夜") });
  // The prior message is left out here, since the caller already has it. The second request does
  // contain it, right after the prefix.
  expect(contentsOf(result.messages)).toEqual([...researched, result.content]);
  expect(contentsOf(requests[1]?.messages)).toEqual(["任务卡", "上一轮", ...researched]);
  expect(requests[1]?.messages[3]).toMatchObject({ reasoning: "先查贺四", reasoningSignature: "sig" });
  // The empty session key and the empty list of fallbacks are dropped from the request, not sent
  // as empty values.
  expect(Object.keys(requests[0]!).sort()).toEqual(["abort", "messages", "onDelta", "systemPrompt", "tools"]);

  // `resultCount` is the length of the output: `{"name":"贺四"}` has 13 characters.
  expect(onToolCall.mock.calls.flat()).toMatchObject([
    { nodeId: "draft-writer-agent", toolName: "query", inputSummary: '{"name":"贺四"}', resultCount: 13, status: "ok" },
    { inputSummary: "[1]", status: "error" },
    { toolName: "nobody", status: "error" },
  ]);
  // Of the two deltas per reply only the reasoning is passed on, under the id that the finished
  // message will have.
  expect(onDelta.mock.calls.flat()).toEqual([
    { messageId: result.messages[1]?.id, channel: "reasoning", delta: "…" },
    { messageId: result.messages.at(-1)?.id, channel: "reasoning", delta: "…" },
  ]);
});

// The marker takes effect only after the round's calls have run, so that the returned messages
// hold a result for the call beside it.
it("still runs the tools that were called beside a stop marker", async () => {
  const { run } = loopWith([{ content: DONE, toolCalls: [callOf("query")] }]);
  const result = await run({ userPrompt: "查" });
  expect(result.status).toBe("stopped");
  expect(contentsOf(result.messages)).toEqual(["查", DONE, "{}"]);
  expect(await loopWith([{ content: "没有标记" }]).run({ userPrompt: "查" })).toMatchObject({ status: "turn_end" });
});

it("blows its fuse only when the last round still called tools", async () => {
  const calling = () => ({ toolCalls: [callOf("query")] });
  // Two replies that call tools use up both rounds, and the third reply is never asked for. Below,
  // the second reply calls none and so ends the loop just in time.
  const endless = loopWith([calling(), calling(), {}], { maxRounds: 2 });
  await expect(endless.run({ userPrompt: "查" })).rejects.toThrow(new ToolLoopFuseError(2));
  expect(endless.requests).toHaveLength(2);
  expect(await loopWith([calling(), {}], { maxRounds: 2 }).run({ userPrompt: "查" })).toMatchObject({ rounds: 2 });
});

it("gives up after replies in a row whose calls all failed", async () => {
  const failing = () => ({ toolCalls: [callOf("broken"), callOf("refusing")] });
  const mixed = () => ({ toolCalls: [callOf("broken"), callOf("query")] });
  // The first two rounds bring the count to 2, the mixed one sets it back to 0 because one of its
  // calls succeeded, and the next three bring it to 3, the default limit, in round 6.
  const { run } = loopWith([failing(), failing(), mixed(), failing(), failing(), failing()], { maxRounds: 9 });
  expect(await run({ userPrompt: "查" })).toMatchObject({ status: "consecutive_errors", rounds: 6 });

  // The error limit is checked before the marker, so that a marker beside nothing but failed calls
  // does not yield "stopped".
  const strict = loopWith([{ ...failing(), content: DONE }], { maxConsecutiveErrorRounds: 1 });
  expect(await strict.run({ userPrompt: "查" })).toMatchObject({ status: "consecutive_errors", rounds: 1 });
});

it("never starts without all of its tools or without a round", async () => {
  // `gone` is asked for twice but named once, and both missing tools are reported in one error.
  const lacking = loopWith([], { toolIds: ["query", "gone", "lost", "gone"] });
  await expect(lacking.run({ userPrompt: "查" })).rejects.toThrow("tool(s) not found in registry: gone, lost（");
  await expect(loopWith([], { maxRounds: 1.5 }).run({ userPrompt: "查" })).rejects.toThrow("(got 1.5)");
  expect(lacking.requests).toEqual([]);
});

it("stops between two rounds when the run is aborted", async () => {
  const stop = new AbortController();
  const { run, requests } = loopWith([{ toolCalls: [callOf("query")] }], {
    signal: stop.signal,
    // Aborts while the first round's call is being reported. The check after the tools then throws
    // before a second reply is asked for.
    onToolCall: () => stop.abort(),
  });
  await expect(run({ userPrompt: "查" })).rejects.toMatchObject({ name: "AbortError" });
  expect(requests).toHaveLength(1);
});

it("has older messages summarised when the window gets full, but never the task", async () => {
  // The leading digit tells the long messages apart, which shows below that the newest five
  // survive.
  const priorMessages = Array.from({ length: 10 }, (_, place) => promptMessage(`${place}${"雨".repeat(20_000)}`));
  const { run, requests, summaries } = loopWith([{ content: DONE }], { contextWindowTokens: 80_000 });
  const { messages } = await run({ userPrompt: "动笔", priorMessages });
  const sent = contentsOf(requests[0]?.messages);
  expect(sent.slice(0, 3)).toEqual([
    "任务卡",
    '<history_summary readonly="true">\n前情\n</history_summary>',
    "Understood. I will continue based on the context above.",
  ]);
  expect(sent.slice(3).map((text) => text.slice(0, 2))).toEqual(["5雨", "6雨", "7雨", "8雨", "9雨", "动笔"]);
  // Messages 5 to 9 were sent but are not returned, being prior ones. The summary pair is
  // returned, as it now stands for what was taken away.
  expect(contentsOf(messages)).toEqual([sent[1], sent[2], "动笔", DONE]);
  expect(summaries).toHaveLength(1);

  // By the gate's reckoning not even the short task fits this window. A hard cut cannot help, so
  // the loop fails before it sends anything.
  const tooSmall = loopWith([], { contextWindowTokens: 32_768 });
  await expect(tooSmall.run({ userPrompt: "动笔" })).rejects.toMatchObject({ name: "ContextWindowOverflowError" });
  expect(tooSmall.requests).toEqual([]);
});

it("learns from the provider how many tokens Chinese takes", async () => {
  const priorMessages = Array.from({ length: 10 }, () => promptMessage("雨".repeat(20_000)));
  // Nine lookups and the final reply fill the ten rounds exactly. Each lookup reports 150,000
  // prompt tokens, from which the loop corrects its own estimate; one summary has to be enough for
  // the whole run.
  const lookups = Array.from({ length: 9 }, () => ({ toolCalls: [callOf("query")], usage: { promptTokens: 150_000 } }));
  const { run, summaries } = loopWith([...lookups, { content: DONE }], { contextWindowTokens: 170_000, maxRounds: 10 });
  await run({ userPrompt: "查", priorMessages });
  expect(summaries).toHaveLength(1);
});

it("cuts the conversation once when the model finds it too long", async () => {
  const refusal = () => Object.assign(new Error("maximum context length is 9000 tokens"), { code: "CONTEXT_OVERFLOW" });
  const priorMessages = ["一", "二", "三"].map(promptMessage);
  const { run, requests } = loopWith([refusal(), { content: DONE }]);
  const { rounds } = await run({ userPrompt: "动笔", priorMessages });
  // The retry belongs to the same round, so the count stays at 1 although two requests were made.
  expect(rounds).toBe(1);
  // The two oldest messages are quoted inside the summary without a model call; the newer two stay
  // as they were.
  expect(contentsOf(requests[1]?.messages)).toEqual([
    "任务卡",
    expect.stringContaining("user: 一\nuser: 二"),
    expect.any(String),
    "三",
    "动笔",
  ]);

  // A round allows for one cut only: the second refusal goes to the caller.
  const hopeless = loopWith([refusal(), refusal()]);
  await expect(hopeless.run({ userPrompt: "动笔", priorMessages })).rejects.toThrow("maximum context length");
});

it("asks once more when the connection is lost in mid-answer, and whoever reads along sees it begin anew", async () => {
  const broken = (status: number) => new StreamInterruptedError({ message: "lost", status, accumulatedText: "雨" });
  const onDelta = vi.fn();
  const { messages } = await loopWith([broken(502), { content: DONE }], { onDelta }).run({ userPrompt: "动笔" });
  const ids = onDelta.mock.calls.map(([piece]) => piece.messageId);
  // Each attempt sends one piece of reasoning. The second attempt has a new id, that of the
  // message which is kept, so that a reader can tell the broken text from the new one.
  expect(ids).toEqual([expect.any(String), messages.at(-1)?.id]);
  expect(ids[0]).not.toBe(ids[1]);

  // One that never came to an end would not the next time either.
  const endless = loopWith([broken(200)]);
  await expect(endless.run({ userPrompt: "动笔" })).rejects.toThrow("lost");
  expect(endless.requests).toHaveLength(1);
});
