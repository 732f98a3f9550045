/*
 * Drives whole runs through the real `generate` against a scripted model server on the local
 * machine, so that request building and streaming take part. `start` queues the replies, begins a
 * run and gathers what its callbacks report. A test then awaits the run or expects it to fail, and
 * compares the gathered messages with the requests that the server received. Replies are used up
 * in the order of the model calls, and a summary of the conversation is such a call too.
 */
import { EventEmitter, once } from "node:events";
import type { ContextState, SessionMessage, StreamedPiece } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { z } from "zod";
import { letAgentsAsk } from "../../../../tests/support/agents-over-http";
import {
  type ModelReply,
  type ModelServer,
  type ScriptedReply,
  startModelServer,
} from "../../../../tests/support/model-server";
import { CONTEXT_SUMMARY_TASK_TYPE } from "../context/summary-compaction";
import type { ToolClass } from "../contracts/permissions";
import type { LoopOptions } from "../contracts/run-loop";
import type { ToolDefinition, ToolResult } from "../contracts/tool";
import { generate } from "../model-calls/generate";
import { logger } from "../runs/logger";
import { AUTO_APPLY_SELF_REVIEW_MESSAGE } from "../tools/tool-policy";
import { runLoop } from "./run-loop";

/**
 * Made anew for each test, so that request indexes start at 0 and no unused reply is left for the
 * next one.
 */
let server: ModelServer;
beforeEach(async () => {
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(logger, level).mockReturnValue(undefined);
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue(undefined);
  server = await startModelServer();
  // Needs the started server, so it cannot move above the await.
  letAgentsAsk(server);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await server.close();
});

const tool = (id: string, execute: (parameters: unknown) => Promise<ToolResult> | ToolResult): ToolDefinition => ({
  id,
  class: "read",
  description: `Does ${id}`,
  parameters: z.object({}),
  // The async wrapper turns a plain throw inside `execute` into a rejected promise, so a test can
  // write its tool either way.
  execute: async (parameters) => execute(parameters),
});
/**
 * Gives back the arguments that reached it, which shows what the loop repaired or changed on the
 * way. The schema names no fields, so outputs that still hold filePath also show that the
 * arguments were not replaced by a parsed, stripped object.
 */
const echo = (id: string, toolClass: ToolClass = "read"): ToolDefinition => ({
  ...tool(id, (parameters) => ({ title: id, output: JSON.stringify(parameters) })),
  class: toolClass,
});
/**
 * The input may also be a text instead of an object, for arguments that are broken or cut off.
 */
const asks = (...toolCalls: [name: string, input: unknown][]): ModelReply => ({
  toolCalls: toolCalls.map(([name, input]) => ({ name, input })),
});
/**
 * The id comes from the role and the first 20 characters. Messages of one history have to differ
 * there, because a compaction tells earlier messages from new ones by id.
 */
const said = (role: SessionMessage["role"], content: string, more: Partial<SessionMessage> = {}): SessionMessage => ({
  id: `${role}-${content.slice(0, 20)}`,
  role,
  content,
  createdAt: 0,
  ...more,
});

/** A run over real HTTP, with all that it told its caller. */
function start(replies: ScriptedReply[], options: Partial<LoopOptions> = {}) {
  // The replies have to be queued before the run begins to ask.
  server.script(...replies);
  const recorded: SessionMessage[] = [];
  const pieces: StreamedPiece[] = [];
  const states: ContextState[] = [];
  const run = runLoop({
    sessionId: "s1",
    projectPath: "/project",
    messages: [said("user", "写第三章")],
    systemPrompt: "你是主编",
    tools: [],
    maxSteps: 10,
    generate,
    abort: new AbortController().signal,
    // The options are spread behind these callbacks. A test that passes its own onMessage or
    // emitDelta therefore gets nothing in `recorded` or `pieces` unless it fills them itself.
    onMessage: (message) => recorded.push(message),
    emitDelta: (piece) => pieces.push(piece),
    onContextStateUpdate: (state) => states.push(state),
    ...options,
  });
  // A function, because the messages only arrive while the run goes on.
  const contents = () => recorded.map(({ content }) => content);
  return { run, recorded, contents, pieces, states };
}

it("runs the calls of an answer side by side and goes on with their results", async () => {
  // The first tool waits for the second.
  const listing = new EventEmitter();
  // Run one after the other, read_file would wait for ever for an event that only list_files
  // sends. The results are still expected in the order of the calls, although the second tool
  // finishes first.
  const tools = [
    tool("read_file", () => once(listing, "done").then(() => ({ title: "", output: "第二章正文" }))),
    tool("list_files", () => {
      listing.emit("done");
      return { title: "", output: "chapters/", metadata: { count: 1 } };
    }),
  ];
  const { run, recorded, pieces } = start(
    [{ ...asks(["read_file", { filePath: "2.md" }], ["list_files", {}]), text: "先看看。" }, "写好了。"],
    { tools },
  );
  const produced = await run;

  expect(produced).toEqual(recorded);
  expect(recorded.map(({ role, content }) => [role, content])).toEqual([
    ["assistant", "先看看。"],
    ["tool", "第二章正文"],
    ["tool", "chapters/"],
    ["assistant", "写好了。"],
  ]);
  expect(recorded[2]?.toolResults).toMatchObject([{ toolName: "list_files", metadata: { count: 1 } }]);
  // Joins the streamed text of one message, to show that the pieces carry the id under which the
  // message is recorded.
  const textOf = (id?: string) =>
    pieces.flatMap(({ messageId, channel, delta }) => (messageId === id && channel === "text" ? delta : [])).join("");
  expect(textOf(recorded[3]?.id)).toBe("写好了。");
  expect(server.requests[1]?.body.messages).toMatchObject([
    { role: "system", content: expect.stringContaining("- list_files: Does list_files") },
    { role: "user" },
    { role: "assistant", tool_calls: [{}, {}] },
    { role: "tool", content: "第二章正文" },
    { role: "tool", content: "chapters/" },
  ]);
});

it.each<[string, ScriptedReply, string]>([
  ["a refusal in words", { raw: JSON.stringify({ choices: [{ message: { refusal: "I can't." } }] }) }, "I can't."],
  ["a refusal without any", { finish: "content_filter" }, "模型拒绝回答"],
  ["nothing at all", { text: "" }, "模型没有写下任何回答"],
])("never ends in an empty message: %s", async (_, reply, words) => {
  // Without emitDelta, askModel hands no onDelta to `generate`, so the words must come from the
  // reply itself.
  const { run, contents } = start([reply], { emitDelta: undefined });
  await run;
  expect(contents()).toEqual([expect.stringContaining(words)]);
});

it.each<[string, ModelReply["finish"], number]>([
  ["（服务商的过滤器在这里截断了回答。）", "content_filter", 1],
  ["（回答太长，到这里停下了。）", "length", 3],
])("says of half an answer that it is one, in child agents too: %s", async (note, finish, times) => {
  const half: ModelReply = { text: "从前有座", finish };
  // An answer cut off by its length is asked to go on until the third one, so it needs three
  // replies; a filtered one ends the run at once.
  const { run, contents } = start(new Array(times).fill(half), { spawnDepth: 1 });
  await run;
  expect(contents().at(-1)).toBe(`从前有座\n\n${note}`);
  // Splitting at the note gives two parts only if it occurs once in all messages. The halves
  // before the last must not carry it.
  expect(contents().join("").split(note)).toHaveLength(2);
});

describe("a tool call", () => {
  const broken = tool("search", () => {
    throw new Error("disk full");
  });

  it.each([
    ["a tool that is not there", "git_blame", {}, 'Error: tool "git_blame" not found'],
    ["a tool that throws", "search", {}, "Error: disk full"],
    ["a tool beyond the session's mode", "write_file", {}, 'Error: tool "write_file" requires auto mode'],
    ["an object behind stray characters", "read_file", 'json{"filePath":"a.md"}', '{"filePath":"a.md"}'],
    ["arguments cut off behind a part of them", "read_file", '{"filePath":"a","lines":{"limit":1}', "{}"],
    ["an object inside a text", "read_file", '"{\\"limit\\":1}"', '{"limit":1}'],
    ["a change that would skip the review", "outline_update", { autoApply: true }, '{"autoApply":false}'],
  ])("answers the model: %s", async (_, name, input, output) => {
    // No permission mode is given, which is why the write tool is refused and autoApply is turned
    // off. Arguments that break off become {} as a whole: the inner {"limit":1}, though complete,
    // must not be mistaken for them.
    const tools = [broken, echo("read_file"), echo("write_file", "write"), echo("outline_update", "diff")];
    const { run, contents } = start([asks([name, input]), "好"], { tools });
    await run;
    // The empty text belongs to the assistant message that carries the call.
    expect(contents()).toEqual(["", output, "好"]);
  });

  it("has a change reviewed by the model before it holds at once", async () => {
    // The first call is answered with the request for a review and does not reach the tool. Only
    // the second, which confirms the review, comes through with autoApply still set, and that
    // takes auto mode.
    const { run, contents } = start(
      [
        asks(["outline_update", { autoApply: true }]),
        asks(["outline_update", { autoApply: true, selfReviewConfirmed: true }]),
        "好",
      ],
      { tools: [echo("outline_update", "diff")], permissionMode: "auto" },
    );
    await run;
    expect(contents().filter(Boolean)).toEqual([
      AUTO_APPLY_SELF_REVIEW_MESSAGE,
      '{"autoApply":true,"selfReviewConfirmed":true}',
      "好",
    ]);
  });

  it("ends the run when three steps in a row only fail, and says why", async () => {
    const failing = asks(["search", {}], ["search", {}]);
    const { run } = start([failing, failing, failing], { tools: [broken] });
    const produced = await run;
    // Each of the three steps adds one assistant message and two results, which makes 9, and the
    // closing message is the tenth.
    expect(produced).toHaveLength(10);
    expect(produced.at(-1)).toMatchObject({
      role: "assistant",
      content: expect.stringMatching(/先停在这里.*disk full$/),
    });
    // No fourth request, so the closing words are not the model's. The count has to be checked
    // before the child run below, which asks the same server.
    expect(server.requests).toHaveLength(3);
    // A child agent fails with the tool's error instead of closing in words.
    const child = start([failing, failing, failing], { tools: [broken], spawnDepth: 1 });
    await expect(child.run).rejects.toThrow("disk full");
  });

  it("runs no call that was cut off or that is too large, and keeps nothing of it", async () => {
    // About 12,000 characters long but 6,000 levels deep, so it is the nesting that has to be
    // refused. The flat text of a million characters below tests the length.
    const nested = `{"filePath":${"[".repeat(6000)}${"]".repeat(6000)}}`;
    const [whole, cut] = [{ filePath: "1.md" }, '{"filePath":"2.md","content":"雨停'];
    const { run, recorded } = start(
      [
        { ...asks(["read_file", whole], ["read_file", cut]), finish: "length" },
        asks(["read_file", nested], ["read_file", { filePath: "长".repeat(1_000_000) }]),
        "好了。",
      ],
      { tools: [echo("read_file")] },
    );
    await run;
    const results = recorded.flatMap(({ role, content }) => (role === "tool" ? content : []));
    const tooLarge = expect.stringMatching(/^Error: .*太长，或嵌套太深/);
    // In the answer that was cut off, the finished first call still runs; only the second is
    // refused.
    expect(results).toEqual([JSON.stringify(whole), expect.stringMatching(/^Error: .*没有写完/), tooLarge, tooLarge]);
    const kept = recorded.flatMap(({ toolCalls = [] }) => toolCalls.map((call) => call.arguments));
    // Refused arguments are replaced by {} in the recorded message, so later requests do not carry
    // them again.
    expect(kept).toEqual([JSON.stringify(whole), "{}", "{}", "{}"]);
  });

  it("ends the run when the tool says so", async () => {
    const closing = tool("present_result", () => ({ title: "", output: "已呈现", terminal: true }));
    // The second reply must stay unused: the run ends with the tool's result and no further
    // assistant message.
    const { run } = start([asks(["present_result", {}]), "never asked"], { tools: [closing], behaviorMode: "plan" });
    expect(await run).toMatchObject([{ role: "assistant" }, { role: "tool", content: "已呈现" }]);
  });
});

it("lets the active skill narrow the tools, as it is on disk now", async () => {
  // The history recorded the skill with search, while the disk now allows read_file. The first
  // request follows the disk. The result of the skill call then activates an empty list, which
  // leaves only the skill tool itself, so that one is offered whatever the list says.
  const activation = (allowedTools: string[]) => ({ activeSkill: { name: "校对", allowedTools } });
  const result = { toolCallId: "c0", toolName: "skill", output: "", metadata: activation(["search"]) };
  const messages = [said("tool", "", { toolResults: [result] }), said("user", "校对第三章")];
  const loadSkill = vi.fn(async () => ({ name: "校对", allowedTools: ["read_file"] }));
  const other = tool("skill", () => ({ title: "", output: "", metadata: activation([]) }));
  const { run } = start([asks(["skill", {}]), "好"], {
    messages,
    tools: [echo("read_file"), echo("search"), other],
    skillExecutor: { loadSkill } as unknown as LoopOptions["skillExecutor"],
  });
  await run;
  // Picks the tool names out of each request, in the order in which they were offered.
  const offered = server.requests.map(({ body }) => JSON.stringify(body.tools).match(/(?<="name":")\w+/g));
  expect(offered).toEqual([["read_file", "skill"], ["skill"]]);
});

describe("an answer without calls", () => {
  it("is continued when it was cut off, up to the third time", async () => {
    const cutOff: ScriptedReply = { text: "写到一半", finish: "length" };
    const { run, recorded } = start([cutOff, cutOff, cutOff]);
    await run;
    // The user messages are the loop's prompts to go on. After the third answer there is none, so
    // the run ends although that answer was cut off too.
    expect(recorded.map(({ role }) => role)).toEqual(["assistant", "user", "assistant", "user", "assistant"]);
  });

  it("needs a proper closing while planning, and is reminded once", async () => {
    const { run, contents } = start(["计划如下", "还是计划"], { behaviorMode: "plan" });
    const produced = await run;
    // The first answer is not passed to onMessage. The reminder is not either, yet it stands in
    // what the run returns and goes out with the second request.
    expect(contents()).toEqual(["还是计划"]);
    expect(produced[0]?.content).toContain("present_result");
    expect(server.requests[1]?.prompt).toContain(produced[0]?.content);

    // With a single step there is no room for a reminder, so the answer is taken as it is.
    const last = start(["计划如下"], { behaviorMode: "plan", maxSteps: 1 });
    expect(await last.run).toMatchObject([{ content: "计划如下" }]);
  });
});

describe("a stopped run", () => {
  it("keeps the text that the author saw, under its id", async () => {
    const stop = new AbortController();
    const { run, recorded, pieces } = start([{ text: ["雨停了，", "他", "走了"], pauseMs: 50 }], {
      abort: stop.signal,
      // Replaces the callback of `start`, so it has to fill `pieces` itself. It may use that name
      // although `start` has yet to return it, because the first piece arrives later, over HTTP.
      emitDelta: (piece) => {
        pieces.push(piece);
        stop.abort();
      },
    });
    await expect(run).rejects.toMatchObject({ name: "AbortError" });
    // The pause between the pieces lets the stop take hold before the second one, so exactly the
    // first is kept.
    expect(recorded).toMatchObject([{ id: pieces[0]?.messageId, content: "雨停了，", kind: "aborted_partial" }]);
  });

  it("keeps the text of a broken stream, and the stream's failure when even that cannot be stored", async () => {
    // The first four characters are 雨停了，, which is all that may be recorded.
    const breaksOff: ScriptedReply = { text: "雨停了，他走了", breakOff: { afterCharacters: 4, how: "ended-early" } };
    const { run, contents } = start([breaksOff]);
    await expect(run).rejects.toMatchObject({ name: "StreamInterruptedError" });
    expect(contents()).toEqual(["雨停了，"]);

    // Recording the partial text fails here. That failure is only logged, so the caller still
    // learns of the broken stream and not of the disk.
    const onMessage = () => {
      throw new Error("disk full");
    };
    await expect(start([breaksOff], { onMessage }).run).rejects.toMatchObject({ name: "StreamInterruptedError" });
  });

  it("answers the calls that it no longer runs", async () => {
    const stop = new AbortController();
    const execute = vi.fn();
    const { run, contents } = start([asks(["read_file", {}], ["read_file", {}])], {
      abort: stop.signal,
      tools: [tool("read_file", execute)],
      // The state changes when the token estimate is calibrated, after the answer arrived and
      // before its calls run. A stop at that point must still give both calls a result, since
      // askModel lets an answer with calls pass.
      onContextStateUpdate: () => stop.abort(),
    });
    await expect(run).rejects.toMatchObject({ name: "AbortError" });
    expect(execute).not.toHaveBeenCalled();
    expect(contents()).toEqual(["", expect.stringContaining("cancelled"), expect.stringContaining("cancelled")]);
  });
});

describe("a conversation that outgrows the window", () => {
  // Twelve messages of about 10,000 characters. The number in front keeps their ids apart and lets
  // a test look for a single message in a prompt.
  const history = Array.from({ length: 12 }, (_, at) => said("user", `${at} ${"长夜".repeat(5_000)}`));

  it("is summarised once on the way, and the run goes on from there", async () => {
    const compactions: number[] = [];
    const taskTypes: (string | undefined)[] = [];
    // The first reply answers the summary call, which goes through the same `generate` as the
    // others.
    const { run, states } = start(["前情：长夜", asks(["read_file", {}]), "好"], {
      messages: history,
      tools: [echo("read_file")],
      contextWindowTokens: 60_000,
      onCompaction: (count) => compactions.push(count),
      generate: (call) => {
        taskTypes.push(call.taskType);
        return generate(call);
      },
    });
    const produced = await run;

    expect(produced.map(({ content }) => content)).toEqual(["", "{}", "好"]);
    // One summary call, then two ordinary ones, which have no task type. The second step must not
    // summarise again.
    expect(taskTypes).toEqual([CONTEXT_SUMMARY_TASK_TYPE, undefined, undefined]);
    expect(compactions).toEqual([6]);
    expect(states.at(-1)).toMatchObject({ compactionCount: 1, compactedSummary: "前情：长夜" });
    // Leaves out the summary request, which had to contain the old messages. Six of the twelve
    // were compacted, numbers 0 to 5, so 5 is the last to vanish and 6 the first to stay.
    for (const { prompt } of server.requests.slice(1)) {
      expect(prompt).toContain("前情：长夜");
      expect(prompt).not.toContain("5 长夜");
      expect(prompt).toContain("6 长夜");
    }
  });

  it("is measured with the tools, whose definitions go out with every request", async () => {
    // The description makes up nearly the whole request. Were it left out of the estimate, a few
    // short texts would stand against 20,000 counted tokens and push the ratio far from 1.
    const wordy = { ...echo("read_file"), description: "x".repeat(35_000) };
    const usage = { promptTokens: 20_000 };
    const { run, states } = start([], {
      tools: [wordy],
      // A stub with a fixed token count takes the place of the server, which is why no replies are
      // queued.
      generate: async () => ({ content: "好", finishReason: "stop", usage }),
    });
    await run;
    expect(states.at(-1)?.tokenCalibrationRatio).toBeCloseTo(1, 1);
  });

  it("is cut once after a refusal, and the new summary goes out with the second try", async () => {
    const tooLong: ScriptedReply = { refuses: "context-length", allowed: 50_000 };
    const contextState = {
      compactionCount: 1,
      totalCompactedMessages: 3,
      tokenCalibrationRatio: 1,
      compactedSummary: "开篇：她到了小镇",
    };
    const { run, states } = start([tooLong, "好"], { messages: history, contextState });
    expect(await run).toMatchObject([{ content: "好" }]);
    // Three messages were already behind the old summary and the cut adds ten, which makes 13.
    expect(states[0]).toMatchObject({ compactionCount: 2, totalCompactedMessages: 13 });
    const [, retry] = server.requests;
    expect(retry?.prompt).toContain(states[0]?.compactedSummary);
    // The new summary has to take the old one in, or the story's beginning would be lost with the
    // second cut.
    expect(retry?.prompt).toContain("开篇：她到了小镇");
    expect(retry?.body.messages).toHaveLength(1 + 2 + 2);

    // The catch covers only the first try, so a second refusal ends the run instead of cutting
    // again.
    await expect(start([tooLong, tooLong], { messages: history }).run).rejects.toMatchObject({
      name: "ProtocolContextOverflowError",
    });
  });
});
