/*
 * Drives the whole and the streamed way of asking for text over HTTP against scripted local
 * servers, and checks answers, deltas, sent request fields, failures and usage records. Each test
 * makes its own server and model through `provider`, queues replies, and often counts the requests
 * to prove whether a retry or a fallback took place. The captured console lines and the ledger are
 * shared by the whole run. Tests inside the concurrent block therefore pick out their ledger rows
 * by model id, while the tests after it run one by one. The last test searches the lines that the
 * earlier ones left behind, so it has to stay last.
 */
import type { ModelProtocol, ResolvedModel, TextGenerationRequest } from "@tessary/shared-contracts";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { type ModelServer, type ScriptedReply, startModelServer } from "../../../../tests/support/model-server";
import type { CallContext } from "../call-context";
import type { GenerationDelta } from "../delta-callback";
import {
  ProtocolContextOverflowError,
  ProtocolHttpError,
  ProtocolTimeoutError,
  StreamInterruptedError,
} from "../failures/protocol-errors";
import { type GenerationCallRecord, setGenerationUsageSink } from "../metering/usage-sink";
import { generateText, generateTextStream } from "./generate-text";

/**
 * Serves as the API key of each model and also turns up inside some scripted error messages, where
 * the failure must show `***` in its place.
 */
const secret = "sk-very-secret-1234";
const servers: ModelServer[] = [];
/**
 * Shared by all tests in the run: filter by a model id of your own inside the concurrent block, or
 * rows of other tests get in.
 */
const ledger: GenerationCallRecord[] = [];
const lines: string[] = [];
// Keeps warnings and errors off the console and collects them instead. Objects are turned into
// JSON so that a credential deep in a logged field can still be found as text.
beforeAll(() => {
  for (const method of ["warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation((...words) => {
      lines.push(words.map((word) => (typeof word === "string" ? word : JSON.stringify(word))).join(" "));
    });
  }
  setGenerationUsageSink((record) => ledger.push(record));
});
afterAll(async () => {
  setGenerationUsageSink();
  vi.restoreAllMocks();
  // The dead-address test has closed its own server by then, so that one is closed a second time
  // here.
  await Promise.all(servers.map((server) => server.close()));
});

/** A provider that gives these replies, and the ways to ask it. */
async function provider(protocol: ModelProtocol, ...replies: ScriptedReply[]) {
  // A server for each call keeps concurrent tests from taking each other's replies. Replies are
  // used up in order, one for each request, so a retry or fallback inside a call takes the next
  // one too.
  const server = await startModelServer();
  servers.push(server);
  server.script(...replies);
  // The same object goes into each later call, so a test can change `modelId`, `timeoutSeconds` or
  // `thinkingKind` on it after `provider` has returned.
  const model: ResolvedModel = {
    keyId: "k1",
    modelId: "m1",
    protocol,
    baseUrl: server.address,
    apiKey: secret,
    capability: "text",
  };
  // Gathers the pieces of all streams of this provider and is not emptied between calls.
  const deltas: GenerationDelta[] = [];
  const ask = (change: Partial<TextGenerationRequest> = {}): TextGenerationRequest => ({
    model: "m1",
    messages: [{ role: "user", content: "写" }],
    ...change,
  });
  return {
    server,
    model,
    deltas,
    whole: (change?: Partial<TextGenerationRequest>, context?: CallContext) =>
      generateText(model, ask(change), context),
    stream: (change?: Partial<TextGenerationRequest>, context: CallContext = {}) =>
      generateTextStream(model, ask(change), context, (delta) => deltas.push(delta)),
    /** What each request said about a field. */
    sent: (field: string) => server.requests.map(({ body }) => body[field]),
  };
}

/**
 * Both handlers go into one `then`, so the error of `expect.fail` rejects the result instead of
 * being returned as the failure looked for. The handler is attached at once, so a call that fails
 * while the test still waits for something else leaves no unhandled rejection.
 */
async function failureOf(call: Promise<unknown>): Promise<unknown> {
  return call.then(
    () => expect.fail("the call succeeded"),
    (error) => error,
  );
}

/**
 * Pieces of other types count as empty strings, so reasoning, text and tool arguments can be
 * compared one at a time.
 */
const joined = (deltas: readonly GenerationDelta[], type: GenerationDelta["type"]) =>
  deltas.map((delta) => (delta.type === type ? delta.delta : "")).join("");

// The tests of both protocols overlap in time. None of them may empty the ledger or rely on the
// order of shared lines.
describe.concurrent.each<ModelProtocol>(["openai-compatible", "anthropic-compatible"])("%s", (protocol) => {
  const isAnthropic = protocol === "anthropic-compatible";

  test("streamed or whole, the answer is the same", async () => {
    // These Chinese characters take three bytes each in UTF-8, so writes of seven bytes cut
    // through characters as well as events. The reader has to put both together again.
    const reply: ScriptedReply = {
      reasoning: "先想一想",
      reasoningSignature: "sig",
      text: "从前有座山，山里有座庙。",
      toolCalls: [
        { name: "read", input: { path: "第一章.md" } },
        { name: "list", input: {} },
      ],
      usage: { input: 1000, output: 250, cachedInput: 900 },
      bytesPerWrite: 7,
    };
    const { whole, stream, deltas, server } = await provider(protocol, reply, reply);
    const answer = await whole();
    // The 900 cached tokens are part of the 1000 prompt tokens and not added to them: 1000 + 250 =
    // 1250. Both protocols must come out with the same counts.
    expect(answer).toMatchObject({
      model: "m1",
      text: "从前有座山，山里有座庙。",
      reasoning: "先想一想",
      finishReason: "tool_use",
      usage: { promptTokens: 1000, completionTokens: 250, totalTokens: 1250, cacheReadTokens: 900 },
      toolCalls: [
        { name: "read", arguments: '{"path":"第一章.md"}' },
        { name: "list", arguments: "{}" },
      ],
    });
    expect(answer.reasoningSignature).toBe(isAnthropic ? "sig" : undefined);
    expect(deltas).toEqual([]);

    // Compares the complete response, including fields that the looser match above leaves out,
    // such as the ids of tool calls.
    expect(await stream()).toEqual(answer);
    expect([joined(deltas, "reasoning"), joined(deltas, "text")]).toEqual([answer.reasoning, answer.text]);
    // The name comes with one piece for each call, not with each piece of its arguments; otherwise
    // this list would hold repeats.
    expect(deltas.filter(({ toolName }) => toolName).map(({ toolName }) => toolName)).toEqual(["read", "list"]);
    expect(joined(deltas, "tool")).toBe('{"path":"第一章.md"}{}');
    expect(server.requests.every(({ headers }) => JSON.stringify(headers).includes(secret))).toBe(true);
  });

  // The last case plants the key in an error event in the middle of the stream and expects it
  // masked in the message.
  test.each([
    ["connection-lost", "stream interrupted: "],
    ["ended-early", "stream ended without "],
    [
      { error: "overloaded_error", message: `too busy for ${secret}` },
      "interrupted: overloaded_error: too busy for ***",
    ],
  ] as const)("an answer that breaks off (%j) is handed over, not begun again", async (how, message) => {
    // The text has five characters and breaks off after four, so the failure must carry exactly
    // 从前有座. As the caller already holds a piece, neither a retry nor the fallback may follow,
    // which the single request proves.
    const { stream, server } = await provider(protocol, {
      text: ["从前", "有座山"],
      breakOff: { afterCharacters: 4, how },
    });
    const failure = await failureOf(stream());
    expect(failure).toBeInstanceOf(StreamInterruptedError);
    expect(failure).toMatchObject({ accumulatedText: "从前有座", message: expect.stringContaining(message) });
    expect(server.requests).toHaveLength(1);
  });

  test("a stream that stays silent is not tried again; only work in the background is then fetched whole", async () => {
    const { server, model, stream, deltas, sent } = await provider(protocol);
    model.timeoutSeconds = 0.3;
    // The handler below reads this variable at each request, so assigning to it later changes what
    // the fallback gets.
    let whole: ScriptedReply = "从前";
    server.answer(({ body }) => (body.stream ? { connection: "silent" } : whole));
    expect(await failureOf(stream())).toBeInstanceOf(ProtocolTimeoutError);
    // On a busy machine the time is up before the request arrives.
    expect(server.requests.length).toBeLessThan(2);

    // The background lane may fetch the answer whole after the stream's timeout. That answer comes
    // as the return value alone and does not pass through the delta callback.
    expect(await stream({}, { lane: "background" })).toMatchObject({ text: "从前" });
    expect(sent("stream").filter((isStream) => !isStream)).toHaveLength(1);
    expect(deltas).toEqual([]);
    whole = { status: 500 };
    // When the fallback fails as well, the caller gets the stream's timeout and not the error 500
    // of the second request.
    expect(await failureOf(stream({}, { lane: "background" }))).toBeInstanceOf(ProtocolTimeoutError);
  });

  test("what a stopped or broken answer has used is in the ledger", async () => {
    // The provider's closing count never arrives, so the output is estimated. The expected rows
    // fit 3.5 characters to a token: 700 / 3.5 = 200, and for the prompt 3500 / 3.5 = 1000.
    const text = "山".repeat(700);
    const { model, stream, deltas } = await provider(
      protocol,
      { text: [text], breakOff: { afterCharacters: 700, how: "stalled" } },
      { text: [text], breakOff: { afterCharacters: 700, how: "connection-lost" } },
    );
    // An id for each protocol, because both versions of this test write to the one ledger at the
    // same time.
    model.modelId = `${protocol}-broken`;
    const messages = [{ role: "user" as const, content: "问".repeat(3500) }];
    const caller = new AbortController();
    const stopped = failureOf(stream({ messages }, { signal: caller.signal }));
    // Aborting before all 700 characters have arrived would make the estimated output smaller than
    // 200.
    await vi.waitFor(() => expect(joined(deltas, "text")).toBe(text), 20_000);
    caller.abort();
    await stopped;
    await failureOf(stream({ messages }));
    const rows = ledger.filter(({ modelId }) => modelId === model.modelId);
    // The one protocol counts the prompt at the start, the other all of it at the end, which never comes.
    const inputTokens = isAnthropic ? Math.ceil(3500 / 1.5) : 1000;
    expect(rows).toMatchObject([
      { errorKind: "abort", inputTokens, outputTokens: 200 },
      { errorKind: "interrupted", inputTokens, outputTokens: 200 },
    ]);
  });

  test("a server that knows of no streams is asked once", async () => {
    // The replies have the shape of a plain answer in each protocol, though the request asked for
    // a stream.
    const whole = isAnthropic
      ? { content: [{ type: "text", text: "从前" }], stop_reason: "end_turn" }
      : { choices: [{ message: { content: "从前" }, finish_reason: "stop" }] };
    // Small servers do not tell what they send either.
    const reply = { raw: JSON.stringify(whole, null, 2), contentType: "text/html" };
    const { stream, deltas, server } = await provider(protocol, reply);
    expect(await stream()).toMatchObject({ text: "从前", finishReason: "stop" });
    // The answer that came in one piece still reaches the caller's callback, so code that only
    // listens to deltas misses nothing.
    expect(joined(deltas, "text")).toBe("从前");
    expect(server.requests).toHaveLength(1);
  });

  test("an answer without end is ended, and what has come of it stays", async () => {
    // Eleven pieces of 100,000 characters make 1,100,000, which is past the limit of 1,000,000.
    // The failure keeps what had come by then, and nothing is asked again because pieces were
    // already handed over.
    const { stream, server } = await provider(protocol, { text: new Array(11).fill("山".repeat(100_000)) });
    const failure = await failureOf(stream());
    expect(failure).toMatchObject({ message: expect.stringContaining("The answer is longer than 1000000 characters") });
    expect((failure as StreamInterruptedError).accumulatedText.length).toBeGreaterThanOrEqual(1_000_000);
    expect(server.requests).toHaveLength(1);
  });

  test("a passing failure is tried again, at last as a whole answer", async () => {
    const busy = { status: 503 };
    // The first stream takes two replies, a 503 and its retry. The second takes three: two failed
    // streams and then the whole answer. The call for a whole answer takes the last two.
    const { stream, whole, sent } = await provider(protocol, busy, "从前", busy, busy, "有座山", busy, "有座庙");
    expect(await stream()).toMatchObject({ text: "从前" });
    expect(await stream()).toMatchObject({ text: "有座山" });
    expect(await whole()).toMatchObject({ text: "有座庙" });
    // Four streamed requests, then the fallback of the second call and the two requests of
    // `whole`, which leave the field out.
    expect(sent("stream")).toEqual([true, true, true, true, undefined, undefined, undefined]);
    // The first five are the four streams and the fallback, which keeps the cap of the stream
    // before it.
    expect(sent("max_tokens").slice(0, 5)).toEqual(new Array(5).fill(32_768));
  });

  test("a refusal names key and model, tells why, and keeps the credential to itself", async () => {
    // The provider repeats the key in its own message, so masking has to reach text that comes
    // from outside.
    const refusal = { status: 401, message: `Incorrect API key provided: ${secret}` };
    const { stream, sent } = await provider(protocol, refusal, refusal);
    const failure = await failureOf(stream());
    expect(failure).toBeInstanceOf(ProtocolHttpError);
    expect(failure).toMatchObject({ status: 401, message: "[k1/m1] Incorrect API key provided: ***" });
    // A 401 is not worth a second stream, but the fallback still asks once for a whole answer. The
    // refusal of that request is what the caller sees.
    expect(sent("stream")).toEqual([true, undefined]);
  });

  test("a cap of our own that the endpoint refuses is given up, the caller's is not", async () => {
    const refusal = { refuses: "max_tokens", allowed: 8192 } as const;
    const { stream, whole, sent } = await provider(protocol, refusal, "一", refusal, "二", refusal);
    // One protocol goes on with the 8192 that the refusal allows, the other sends no cap at all.
    const lowered = isAnthropic ? 8192 : undefined;
    await stream();
    await whole();
    // The third value is 32,768 again: a lowered cap holds for the rest of its call and is not
    // remembered for the next.
    expect(sent("max_tokens")).toEqual([32_768, lowered, 32_768, lowered]);
    // A cap set by the caller is a demand, so its refusal is passed on instead of being answered
    // with another cap.
    expect(await failureOf(whole({ maxTokens: 10_000 }))).toMatchObject({ status: 400 });
  });

  test("thinking that the endpoint does not know is left out", async () => {
    const refusal = { refuses: "thinking" } as const;
    const { model, stream, whole, sent } = await provider(protocol, refusal, "一", refusal, "二");
    // The kind decides how thinking is written into the request. Each of these two puts it in a
    // field named `thinking`.
    model.thinkingKind = isAnthropic ? "claude-budget" : "glm-dynamic-basic";
    const thinking = { level: "high" } as const;
    await stream({ thinking });
    await whole({ thinking });
    // Each call tries thinking anew; what the endpoint refused in one call is not carried over to
    // the next.
    expect(sent("thinking").map(Boolean)).toEqual([true, false, true, false]);
  });

  test("sampling that the model does not take is left out, and from then on at once", async () => {
    // The first refusal forbids the pair, the second forbids this temperature altogether, so they
    // must teach different things.
    const both = { status: 400, message: "`temperature` and `top_p` cannot both be specified for this model." };
    const fixed = { status: 400, message: "'temperature' does not support 0.2 with this model. Only 1 is supported." };
    const { model, stream, whole, sent } = await provider(protocol, both, "一", "二", "三", fixed, "四", "五");
    model.defaultTopP = 0.9;
    await stream({ temperature: 0.2 });
    await whole({ temperature: 0.2 });
    await whole();
    await stream({ temperature: 0.2 });
    await whole({ temperature: 0.2 });
    // Requests one and two belong to the first call: both fields, then temperature alone. The
    // third already knows to leave `top_p` out. The fourth has no temperature and may send `top_p`
    // again. The fifth is refused for its temperature, the sixth goes without, and the seventh
    // leaves it out from the start.
    expect(sent("temperature")).toEqual([0.2, 0.2, 0.2, undefined, 0.2, undefined, undefined]);
    expect(sent("top_p")).toEqual([0.9, undefined, undefined, 0.9, undefined, undefined, undefined]);
  });

  test("a provider that asks for patience gets it, up to a minute", async () => {
    const { stream, whole, server } = await provider(
      protocol,
      { status: 429, retryAfter: "1.2" },
      "从前",
      { status: 429, retryAfter: "61" },
      { status: 503, retryAfter: new Date(Date.now() + 3_600_000).toUTCString() },
    );
    const start = performance.now();
    expect(await stream()).toMatchObject({ text: "从前" });
    // The wait asked for is 1200 ms. The bound lies a little below it, yet above the usual base
    // delay of 800 ms, so the normal pause alone would not be enough.
    expect(performance.now() - start).toBeGreaterThan(1100);
    // 61 seconds is more than the minute allowed, so the call fails at once, without a retry or a
    // request for a whole answer.
    expect(await failureOf(stream())).toMatchObject({ status: 429 });
    expect(await failureOf(whole())).toMatchObject({ status: 503 });
    // Two requests for the first call and one for each of the others. The last names its time as
    // an HTTP date an hour ahead, which has to be understood as well as a number of seconds.
    expect(server.requests).toHaveLength(4);
  });

  test("a prompt that is too long fails at once, as what it is", async () => {
    const refusal = { refuses: "context-length" } as const;
    const { stream, whole, server } = await provider(protocol, refusal, refusal);
    expect(await failureOf(stream())).toBeInstanceOf(ProtocolContextOverflowError);
    expect(await failureOf(whole())).toBeInstanceOf(ProtocolContextOverflowError);
    // One request for each call: asking again would send the same prompt that is too long.
    expect(server.requests).toHaveLength(2);
  });

  test("a success without an answer is a failure", async () => {
    const page = { raw: "<html>Welcome</html>", contentType: "text/html" };
    const error = { raw: JSON.stringify({ error: { type: "new_error", message: "out of order" } }) };
    const ownWords = { raw: JSON.stringify({ code: 403, msg: "账户已停用", data: null }) };
    // All of these come with a successful HTTP status. The 403 in the body uses up one reply, the
    // page and the error object two each because they are retried, and the empty object makes the
    // stream ask again and get the last one.
    const { whole, stream } = await provider(protocol, ownWords, page, page, error, error, { raw: "{}" }, "从前");
    expect(await failureOf(whole())).toMatchObject({ status: 403, message: "[k1/m1] stream_error: 账户已停用" });
    expect(await failureOf(whole())).toMatchObject({ message: expect.stringContaining("other than a JSON object") });
    expect(await failureOf(whole())).toMatchObject({ message: "[k1/m1] new_error: out of order" });
    expect(await stream()).toMatchObject({ text: "从前" });
  });

  test("an abort ends the call wherever it is", async () => {
    const { stream, whole, server } = await provider(
      protocol,
      { text: ["从前", "有座山"], breakOff: { afterCharacters: 2, how: "stalled" } },
      { status: 503 },
      { connection: "silent" },
    );
    // Three places to be stopped at: in the middle of an answer, in the pause before a retry, and
    // while waiting for a reply that does not come.
    const calls = [stream, stream, whole];
    for (const [index, call] of calls.entries()) {
      const caller = new AbortController();
      const failure = failureOf(call({}, { signal: caller.signal }));
      // The server counts requests over all three calls, hence `index + 1`. The 50 ms after it let
      // the call get past the arrival of its request, for instance into the retry pause.
      await vi.waitFor(() => expect(server.requests).toHaveLength(index + 1));
      await new Promise((resolve) => setTimeout(resolve, 50));
      caller.abort("changed my mind");
      expect(await failure).toMatchObject({ name: "AbortError" });
    }
    // A call that went on after its abort would have sent a fourth request.
    expect(server.requests).toHaveLength(calls.length);
  });

  test("what the caller's own code throws comes back as it is", async () => {
    const { server, model } = await provider(protocol, "从前");
    const fault = new Error("the window is gone");
    const request = { model: "m1", messages: [{ role: "user" as const, content: "写" }] };
    // Calls the function directly, since the callback of `provider` only collects and cannot
    // throw.
    const call = generateTextStream(model, request, {}, () => {
      throw fault;
    });
    // The very same object must come back, with no key and model put in front of its message. It
    // must not count as a failure of the provider either, or a second request would follow.
    expect(await failureOf(call)).toBe(fault);
    expect(fault.message).toBe("the window is gone");
    expect(server.requests).toHaveLength(1);
  });
});

test("reasoning that a model writes into its answer is told apart", async () => {
  // The first reply is for the whole answer. The second cuts both tags in two, so the reader has
  // to hold back a possible beginning of a tag until the next piece settles it.
  const { whole, stream, deltas } = await provider("openai-compatible", "<think>先想</think>从前", {
    text: ["<thi", "nk>先想</", "think>从前"],
  });
  expect(await whole()).toMatchObject({ text: "从前", reasoning: "先想" });
  expect(await stream()).toMatchObject({ text: "从前", reasoning: "先想" });
  expect(joined(deltas, "reasoning")).toBe("先想");
});

/** A stream with these events, for providers with habits of their own. */
const eventStream = (...events: (object | string)[]): ScriptedReply => ({
  raw: events.map((event) => `data: ${typeof event === "string" ? event : JSON.stringify(event)}\n\n`).join(""),
  contentType: "text/event-stream",
});
/**
 * `JSON.stringify` drops an undefined `finish_reason`, so a chunk carries the field only where a
 * test names it.
 */
const chunk = (delta: object, finish_reason?: string) => ({ choices: [{ delta, finish_reason }] });

test("tool calls stay apart without an index or id, and get a name that comes late", async () => {
  const piece = (id: string | undefined, name: string | undefined, text: string) =>
    chunk({ tool_calls: [{ id, function: { name, arguments: text } }] });
  // The name and the arguments without an id belong to the call that is open, here `a`. A new id
  // opens the next one.
  const { stream, deltas } = await provider(
    "openai-compatible",
    eventStream(
      piece("a", undefined, ""),
      piece(undefined, "read", '{"n"'),
      piece(undefined, undefined, ":1}"),
      piece("b", "list", "{}"),
      chunk({}, "tool_calls"),
    ),
  );
  expect((await stream()).toolCalls).toEqual([
    { id: "a", name: "read", arguments: '{"n":1}' },
    { id: "b", name: "list", arguments: "{}" },
  ]);
  // The name of the first call comes after its id, yet it is still reported, and only once.
  expect(deltas.flatMap(({ toolName }) => toolName ?? [])).toEqual(["read", "list"]);
});

// With nothing else to go by, a repeated name opens a new call only if the arguments so far are
// finished JSON and more arguments follow. After `{"n"` the name is a mere repeat; after `{"n":1}`
// it may be a new call, but an echo with no arguments behind it adds none. An empty object does
// not count as finished, so what follows it joins the same call.
test.each<[told: string, pieces: [name: string | undefined, text: string][], calls: string[]]>([
  [
    "two calls",
    [
      ["a", '{"n"'],
      [undefined, ":1}"],
      ["a", '{"n":2}'],
      ["b", "{}"],
    ],
    ['a{"n":1}', 'a{"n":2}', "b{}"],
  ],
  [
    "a name ahead of its arguments",
    [
      ["a", '{"n":1}'],
      ["a", ""],
      [undefined, '{"n":2}'],
    ],
    ['a{"n":1}', 'a{"n":2}'],
  ],
  [
    "an echo",
    [
      ["a", '{"n":1}'],
      ["a", ""],
      [undefined, ""],
    ],
    ['a{"n":1}'],
  ],
  [
    "a name with every piece",
    [
      ["a", '{"n"'],
      ["a", ":1}"],
      ["a", ""],
    ],
    ['a{"n":1}'],
  ],
  [
    "a name that comes last",
    [
      [undefined, '{"n":1}'],
      ["a", ""],
    ],
    ['a{"n":1}'],
  ],
  [
    "an empty object first",
    [
      ["a", "{}"],
      ["a", '{"n":1}'],
    ],
    ['a{}{"n":1}'],
  ],
])("tool calls with one index and no id: %s", async (_told, pieces, calls) => {
  const events = pieces.map(([name, text]) =>
    chunk({ tool_calls: [{ index: 0, function: { name, arguments: text } }] }),
  );
  const { stream } = await provider("openai-compatible", eventStream(...events, chunk({}, "tool_calls")));
  // Name and arguments are joined into one string, so that a row of the table can state each call
  // in short.
  expect((await stream()).toolCalls?.map((call) => call.name + call.arguments)).toEqual(calls);
});

test("reasoning is read under either of its names, and once", async () => {
  // The second chunk carries the same text under both names. Reading both would give 再想 twice.
  const { stream } = await provider(
    "openai-compatible",
    eventStream(
      chunk({ reasoning: "先想" }),
      chunk({ reasoning_content: "再想", reasoning: "再想" }),
      chunk({}, "stop"),
    ),
  );
  expect(await stream()).toMatchObject({ reasoning: "先想再想" });
});

test("an answer that was finished before the connection broke is whole", async () => {
  // The finish reason makes the answer complete, so the error event that follows no longer turns
  // it into a failure.
  const { stream } = await provider(
    "openai-compatible",
    eventStream(chunk({ content: "从前" }), chunk({}, "stop"), chunk({}), { error: { message: "gone" } }),
  );
  expect(await stream()).toMatchObject({ text: "从前", finishReason: "stop" });
});

test("a stream is read to its last event, and an answer in parts as one", async () => {
  const event = (delta: object, more?: object) => `data: ${JSON.stringify({ choices: [{ delta, ...more }] })}`;
  // The part without text adds nothing, and the two text parts are joined without anything between
  // them.
  const parts = [{ type: "thinking" }, { type: "text", text: "灯灭" }, { type: "text", text: "了" }];
  // `join` puts no blank line after the last event. A reader that waits for one would lose the
  // full stop and the finish reason.
  const raw = [event({ content: parts }), event({ content: "。" }, { finish_reason: "stop" })].join("\n\n");
  const { stream } = await provider("openai-compatible", { raw, contentType: "text/event-stream" });
  expect(await stream()).toMatchObject({ text: "灯灭了。", finishReason: "stop" });
});

test("an end mark alone ends an answer, but not one that has only been thought about or breaks off in a call", async () => {
  const call = (input: string) => chunk({ tool_calls: [{ id: "a", function: { name: "read", arguments: input } }] });
  const text = chunk({ content: "从前有座山。" });
  const thought = chunk({ reasoning_content: "先想一想" });
  const usage = { choices: [], usage: { prompt_tokens: 3, completion_tokens: 2 } };
  // None of these has a finish reason. Text, a call with complete arguments and a bare usage count
  // can stand when the end mark comes; reasoning alone and a call cut off in its arguments cannot.
  const events = [[text], [thought, call('{"n":1}')], [usage], [thought], [text, call('{"n":')]];
  // One reply for each of the five calls, in order. A retry in any of them would take the reply
  // meant for the next.
  const { stream } = await provider("openai-compatible", ...events.map((sent) => eventStream(...sent, "[DONE]")));
  expect(await stream()).toMatchObject({ text: "从前有座山。" });
  expect(await stream()).toMatchObject({ toolCalls: [{ name: "read", arguments: '{"n":1}' }] });
  expect(await stream()).toMatchObject({ text: "", usage: { completionTokens: 2 } });
  expect(await failureOf(stream())).toMatchObject({ name: "StreamInterruptedError", accumulatedReasoning: "先想一想" });
  expect(await failureOf(stream())).toMatchObject({ name: "StreamInterruptedError", accumulatedText: "从前有座山。" });
});

test("a model that declines is not taken for one that answers", async () => {
  const openAi = await provider(
    "openai-compatible",
    eventStream(chunk({ refusal: "I can" }), chunk({ refusal: "'t." }), chunk({}, "stop")),
  );
  // The provider says `stop`, but the refusal outweighs it and the reason becomes
  // `content_filter`. The pieces are joined in their own field and stay out of the text.
  expect(await openAi.stream()).toMatchObject({ text: "", refusal: "I can't.", finishReason: "content_filter" });
  const anthropic = await provider("anthropic-compatible", { finish: "content_filter" });
  expect(await anthropic.stream()).toMatchObject({ text: "", finishReason: "content_filter" });
});

test("blocks are read from their openings on, and the last counts are the bill", async () => {
  // The text begins in the opening of its block and goes on in the delta. The tool call has its
  // whole input in the opening and no delta at all.
  const { stream } = await provider(
    "anthropic-compatible",
    eventStream(
      { type: "message_start", message: { usage: { input_tokens: 0, output_tokens: 50 } } },
      { type: "content_block_start", index: 0, content_block: { type: "text", text: "从前" } },
      { type: "content_block_delta", index: 0, delta: { type: "text_delta", text: "有座山" } },
      { type: "content_block_stop", index: 0 },
      {
        type: "content_block_start",
        index: 1,
        content_block: { type: "tool_use", id: "a", name: "read", input: { n: 1 } },
      },
      { type: "content_block_stop", index: 1 },
      {
        type: "message_delta",
        delta: {},
        usage: { input_tokens: 100, cache_read_input_tokens: 900, output_tokens: 20 },
      },
      { type: "message_stop" },
    ),
  );
  const { text, toolCalls, usage } = await stream();
  expect(text).toBe("从前有座山");
  expect(toolCalls).toEqual([{ id: "a", name: "read", arguments: '{"n":1}' }]);
  // The later counts replace the earlier ones instead of adding to them: 20 output tokens, not 50
  // or 70. The prompt is 100 new plus 900 cached tokens, and 1000 + 20 gives the total.
  expect(usage).toEqual({ promptTokens: 1000, completionTokens: 20, cacheReadTokens: 900, totalTokens: 1020 });
});

test("a call that the length limit cut off comes as far as it was written", async () => {
  const content_block = { type: "tool_use", id: "a", name: "write", input: {} };
  const delta = { type: "input_json_delta", partial_json: '{"content":"雨停' };
  const cutOff = { type: "message_delta", delta: { stop_reason: "max_tokens" } };
  // Once the block is closed before the message ends and once it is not. The unfinished arguments
  // must come through unchanged either way, though they do not parse as JSON.
  for (const closing of [[{ type: "content_block_stop", index: 0 }], []]) {
    const { stream } = await provider(
      "anthropic-compatible",
      eventStream(
        { type: "content_block_start", index: 0, content_block },
        { type: "content_block_delta", index: 0, delta },
        ...closing,
        ...[cutOff, { type: "message_stop" }],
      ),
    );
    const toolCalls = [{ id: "a", name: "write", arguments: delta.partial_json }];
    expect(await stream()).toMatchObject({ finishReason: "length", toolCalls });
  }
});

test("a dead address says what is wrong with it, and the ledger has one row for the call", async () => {
  const { model, server, stream } = await provider("openai-compatible");
  await server.close();
  // Empties the array in place, because the sink holds on to this very array. That is possible
  // only here, after the concurrent tests are done.
  ledger.length = 0;
  model.modelId = "unreachable";
  expect(await failureOf(stream())).toMatchObject({
    message: expect.stringMatching(/^\[k1\/unreachable\] fetch failed: .*ECONNREFUSED/),
  });
  // The stream and its fallback both fail, yet they make one row, marked as the streamed call that
  // the caller made.
  expect(ledger).toMatchObject([{ modelId: "unreachable", success: false, errorKind: "network", stream: true }]);
});

test("no line of the log holds a credential", () => {
  // Proves first that lines were captured at all; with an empty list the next check would pass
  // without meaning. Run on its own, this test fails here, as it needs the output of the tests
  // above.
  expect(lines.join("\n")).toContain("stream attempt failed");
  expect(lines.join("\n")).not.toContain(secret);
});
