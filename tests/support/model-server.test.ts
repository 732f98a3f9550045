/*
 * Talks to the scripted model server over real HTTP and checks what a client would receive. Each
 * test gets a fresh server, queues the replies it needs, and then posts requests that use them up
 * in order. Both protocols are given the same scripted reply, so their different shapes can be
 * compared. Further tests cover refusals, broken connections and the endpoints that answer without
 * a script.
 */
import { FormData, fetch } from "undici";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type ModelServer, type ScriptedReply, startModelServer } from "./model-server";

let server: ModelServer;
// A new server for each test keeps queued replies and recorded requests from reaching the next
// one.
beforeEach(async () => {
  server = await startModelServer();
});
// The promise is returned, so the runner waits until the port is closed.
afterEach(() => server.close());

/**
 * The limit of 100 comes back in the refusal test, where the server allows 64.
 */
const question = { model: "writer-large", max_tokens: 100, messages: [{ role: "user", content: "谁偷了灯？" }] };

function post(path: string, body: object) {
  return fetch(server.address + path, {
    method: "POST",
    headers: { authorization: "Bearer key", "content-type": "application/json" },
    body: JSON.stringify(body),
  });
}

async function jsonOf(reply: Promise<{ text(): Promise<string> }>) {
  return JSON.parse(await (await reply).text());
}

/** The JSON of every event, and the names of the events where the protocol gives them names. */
function eventsOf(stream: string) {
  // Only lines that hold a JSON object match, so the closing `[DONE]` is passed over, and so is an
  // event that was cut off before its last brace.
  const data = [...stream.matchAll(/^data: (\{.*\})$/gm)].map(([, json]) => JSON.parse(json!));
  return { data, names: [...stream.matchAll(/^event: (.*)$/gm)].map(([, name]) => name) };
}

/**
 * Of 1000 input tokens 900 are cached. The chat protocol reports 1000 with the 900 as a part of
 * them, the messages protocol reports 100 and 900 side by side.
 */
const searching: ScriptedReply = {
  reasoning: "先查账，再问人。",
  reasoningSignature: "sealed",
  text: "我去看看仓库。",
  toolCalls: [
    { name: "search_story", input: { query: "仓库" } },
    { name: "read_chapter", input: { chapter: 3 } },
  ],
  usage: { input: 1000, cachedInput: 900, output: 20 },
};

describe("the chat completions protocol", () => {
  test("gives one reply whole or as a stream", async () => {
    // Queued twice, because each request uses up one reply: first the whole one, then the stream.
    server.script(searching, searching);
    const whole = await jsonOf(post("/v1/chat/completions", question));
    expect(whole).toMatchObject({
      choices: [
        {
          message: {
            content: "我去看看仓库。",
            reasoning_content: "先查账，再问人。",
            tool_calls: [
              { function: { name: "search_story", arguments: '{"query":"仓库"}' } },
              { function: { name: "read_chapter" } },
            ],
          },
          finish_reason: "tool_calls",
        },
      ],
      usage: { prompt_tokens: 1000, total_tokens: 1020, prompt_tokens_details: { cached_tokens: 900 } },
    });

    const asked = { ...question, stream: true, stream_options: { include_usage: true } };
    const stream = await (await post("/v1/chat/completions", asked)).text();
    // A chunk may come without a choice, for instance one that carries the usage alone; it counts
    // as an empty delta.
    const deltas = eventsOf(stream).data.map((chunk) => chunk.choices[0]?.delta ?? {});
    expect(deltas.map((delta) => delta.content ?? "").join("")).toBe("我去看看仓库。");
    // The arguments of a call may be spread over several deltas, which belong together by their
    // index; index 1 is `read_chapter`.
    const secondCall = deltas.flatMap((delta) => delta.tool_calls ?? []).filter((call) => call.index === 1);
    expect(secondCall.map((call) => call.function.arguments).join("")).toBe('{"chapter":3}');
    expect(eventsOf(stream).data.at(-1).usage.completion_tokens).toBe(20);
    expect(stream.endsWith("data: [DONE]\n\n")).toBe(true);
  });
});

describe("the messages protocol", () => {
  test("gives one reply whole or as a stream of named events", async () => {
    server.script(searching, searching);
    const whole = await jsonOf(post("/v1/messages", question));
    expect(whole).toMatchObject({
      content: [
        { type: "thinking", thinking: "先查账，再问人。", signature: "sealed" },
        { type: "text", text: "我去看看仓库。" },
        { type: "tool_use", name: "search_story", input: { query: "仓库" } },
        { type: "tool_use", name: "read_chapter", input: { chapter: 3 } },
      ],
      stop_reason: "tool_use",
      usage: { input_tokens: 100, cache_read_input_tokens: 900, output_tokens: 20 },
    });

    const { data, names } = eventsOf(await (await post("/v1/messages", { ...question, stream: true })).text());
    expect(names).toEqual(data.map((event) => event.type));
    expect(names[0]).toBe("message_start");
    expect(names.at(-1)).toBe("message_stop");
    // Four blocks: the thinking, the text and two tool calls.
    expect(names.filter((name) => name === "content_block_start")).toHaveLength(4);
    expect(names.filter((name) => name === "content_block_stop")).toHaveLength(4);
    // Blocks count from 0, so index 2 is the first tool call, after the thinking and the text. Its
    // input arrives as pieces of JSON text that parse only when joined.
    const input = data.filter((event) => event.index === 2 && event.delta).map((event) => event.delta.partial_json);
    expect(input.join("")).toBe('{"query":"仓库"}');
  });
});

describe("a provider in trouble", () => {
  test.each(["/v1/chat/completions", "/v1/messages"])("%s refuses in the words of its protocol", async (path) => {
    // Three replies for the three posts below, in this order.
    server.script({ status: 429 }, { refuses: "max_tokens", allowed: 64 }, { raw: "<html>Bad gateway</html>" });
    const limited = await post(path, question);
    expect(limited.status).toBe(429);
    expect(await limited.json()).toMatchObject({ error: { type: "rate_limit_error" } });
    const refused = await post(path, question);
    expect(refused.status).toBe(400);
    expect(await refused.text()).toMatch(/max_tokens.*100.*64/);
    // The raw reply has status 200 and claims to be JSON, so the failure shows only when the body
    // is parsed.
    await expect((await post(path, question)).json()).rejects.toThrow();
  });

  test("a lost connection leaves half a character behind", async () => {
    // Ten characters reach up to "不". The next one, "见", takes three bytes in UTF-8, and the
    // server sends only two of them before it drops the connection.
    server.script({ text: "灯灭了，门开着，人不见了。", breakOff: { afterCharacters: 10, how: "connection-lost" } });
    const response = await post("/v1/chat/completions", { ...question, stream: true });
    // Gathered outside the reading, so the pieces that came before the error are still there after
    // it.
    const received: Uint8Array[] = [];
    const reading = (async () => {
      for await (const piece of response.body!) received.push(piece);
    })();
    await expect(reading).rejects.toThrow();
    const bytes = Buffer.concat(received);
    // A fatal decoder throws on the incomplete character, where the default one would put a
    // replacement character.
    expect(() => new TextDecoder("utf-8", { fatal: true }).decode(bytes)).toThrow();
    const text = eventsOf(bytes.toString()).data.map((chunk) => chunk.choices[0].delta.content);
    expect(text.join("")).toBe("灯灭了，门开着，人不");
  });

  test("a silent one is noticed as abandoned when the client gives up", async () => {
    server.script({ connection: "silent" }, { connection: "reset" });
    // The silent connection never answers, so only this limit of 50 ms ends the request.
    const signal = AbortSignal.timeout(50);
    const headers = { authorization: "Bearer key" };
    const body = JSON.stringify(question);
    const waiting = fetch(`${server.address}/v1/chat/completions`, { method: "POST", headers, body, signal });
    await expect(waiting).rejects.toThrow("timeout");
    // Polled, because the server learns of the closed connection a little later than the client
    // gives up.
    await expect.poll(() => server.requests[0]?.abandoned).toBe(true);
    await expect(post("/v1/chat/completions", question)).rejects.toThrow("fetch failed");
  });

  test("a conversation with an unanswered tool call is refused", async () => {
    // Replies to any request that passes the checks, so a 400 below comes from the conversation
    // itself.
    server.answer(({ prompt }) => `听到了：${prompt}`);
    const call = { role: "assistant", tool_calls: [{ id: "c1", type: "function", function: { name: "look" } }] };
    const result = { role: "tool", tool_call_id: "c1", content: "空的" };
    const ask = (...messages: object[]) => post("/v1/chat/completions", { model: "writer-large", messages });
    expect((await ask(call, result)).status).toBe(200);
    // A question follows where the result of the call should stand.
    expect((await ask(call, ...question.messages)).status).toBe(400);
    // Here it is the other way round: a result whose call was never made.
    expect((await ask(...question.messages, result)).status).toBe(400);
  });
});

describe("without a script", () => {
  test("embeddings and rerank know which texts are alike", async () => {
    // The first two texts share the bell and the chest, the third has nothing in common with them.
    const input = ["铜铃在渡口的木箱里", "木箱里的铜铃不见了", "今天的面汤太咸"];
    const embed = () => jsonOf(post("/v1/embeddings", { input, dimensions: 64 }));
    const { data } = await embed();
    // Asking again must give the same vectors, or texts embedded at different times could not be
    // compared.
    expect(await embed()).toMatchObject({ data });
    expect(Math.hypot(...data[0].embedding)).toBeCloseTo(1, 4);
    expect(data[0].embedding).toHaveLength(64);
    const { results } = await jsonOf(
      post("/v1/rerank", { query: "谁拿走了铜铃", documents: input.toReversed(), top_n: 2 }),
    );
    // Reversed, the soup stands at 0 and the two bell texts at 1 and 2. Sorting leaves open which
    // of them ranks first.
    expect(results.map((result: { index: number }) => result.index).sort()).toEqual([1, 2]);
  });

  test("images are real pictures, from a prompt or from a form", async () => {
    const form = new FormData();
    form.set("prompt", "雾里的灯");
    form.set("n", "2");
    // No content type is set: fetch adds it together with the boundary that separates the fields
    // of the form.
    const edit = { method: "POST", headers: { authorization: "Bearer key" }, body: form };
    const reply = await jsonOf(fetch(`${server.address}/v1/images/edits`, edit));
    expect(reply.data).toHaveLength(2);
    // Bytes 1 to 3 of a PNG file spell its name; byte 0 is not ASCII.
    expect(Buffer.from(reply.data[0].b64_json, "base64").subarray(1, 4).toString()).toBe("PNG");
  });

  test("a chat request is refused and nothing answers without a credential", async () => {
    expect(await (await post("/v1/chat/completions", question)).text()).toContain("No reply is scripted");
    expect((await fetch(`${server.address}/v1/models`)).status).toBe(401);
  });
});
