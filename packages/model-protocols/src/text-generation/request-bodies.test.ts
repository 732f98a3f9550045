/*
 * Checks the bodies that one conversation becomes under the OpenAI and Anthropic protocols. The
 * shared history holds the awkward cases: two system messages, an image, signed reasoning, doubled
 * tool arguments and an empty answer. Each group has its own `bodyOf`, which lays changes over the
 * shared model, builds the body and passes it through JSON, so the expectations describe what goes
 * over the wire. No request is sent.
 */
import type { GenerationMessage, ResolvedModel, TextGenerationRequest } from "@tessary/shared-contracts";
import { describe, expect, test, vi } from "vitest";
import { buildAnthropicBody } from "./anthropic-body";
import { AnthropicReply } from "./anthropic-reply";
import { buildOpenAiBody } from "./openai-body";
import { StreamedAnswer } from "./streamed-answer";

const model: ResolvedModel = {
  keyId: "k1",
  modelId: "m1",
  protocol: "openai-compatible",
  baseUrl: "",
  apiKey: "",
  capability: "text",
};
/**
 * The tests lean on the order: the reasoning is in the first assistant message, the empty answer
 * comes next to last, and the last message is plain user text.
 */
const history: GenerationMessage[] = [
  { role: "system", content: "你是编辑。" },
  { role: "system", content: "写中文。" },
  {
    role: "user",
    content: [
      { type: "text", text: "这张图" },
      { type: "image", image: { b64Json: "AAAA", mimeType: "image/png" } },
    ],
  },
  {
    role: "assistant",
    content: "我看看",
    reasoning_content: "先读文件",
    reasoningSignature: "sig",
    toolCalls: [{ id: "c1", name: "read", arguments: '{"path":"一"}{"path":"二"}' }],
  },
  { role: "tool", toolCallId: "c1", content: "从前" },
  { role: "assistant", content: "" },
  { role: "user", content: "继续" },
];
const tool = (name: string, description: string) => ({
  type: "function" as const,
  function: { name, description, parameters: { type: "object" } },
});
/**
 * "read" is offered twice with different descriptions, to show which of the two survives.
 */
const request: TextGenerationRequest = {
  model: "m1",
  messages: history,
  temperature: 0.7,
  tools: [tool("read", "old"), tool("write", "w"), tool("read", "new")],
};
/**
 * The round trip through JSON drops undefined fields. Without it, `Object.keys` and
 * `toHaveProperty` would still see keys that are never sent.
 */
const sent = (body: object) => JSON.parse(JSON.stringify(body));

describe("OpenAI protocol", () => {
  const bodyOf = (change: Partial<ResolvedModel> = {}, asked = request, cap?: number) =>
    sent(buildOpenAiBody({ model: { ...model, ...change }, request: asked, cap }));

  test("nothing of a conversation is lost on the way", () => {
    // The later "read" wins but stands in the place of the first, ahead of "write". Of the two
    // argument objects written back to back, only the last, with path "二", is sent. The empty
    // answer becomes the placeholder.
    expect(bodyOf({ defaultTopP: 0.9, defaultPresencePenalty: 0.1 }, request, 4000)).toEqual({
      model: "m1",
      max_tokens: 4000,
      temperature: 0.7,
      top_p: 0.9,
      presence_penalty: 0.1,
      tools: [tool("read", "new"), tool("write", "w")],
      messages: [
        { role: "system", content: "你是编辑。\n写中文。" },
        {
          role: "user",
          content: [
            { type: "text", text: "这张图" },
            { type: "image_url", image_url: { url: "data:image/png;base64,AAAA" } },
          ],
        },
        {
          role: "assistant",
          content: "我看看",
          tool_calls: [{ id: "c1", type: "function", function: { name: "read", arguments: '{"path":"二"}' } }],
        },
        { role: "tool", tool_call_id: "c1", content: "从前" },
        { role: "assistant", content: "（没有写完）" },
        { role: "user", content: "继续" },
      ],
    });
  });

  test("reasoning goes back to the models that want it", () => {
    const reasoning = (thinkingKind: ResolvedModel["thinkingKind"]) =>
      bodyOf({ thinkingKind }).messages.map((message: { reasoning_content?: string }) => message.reasoning_content);
    // Six entries for seven messages: the two system messages were joined into one, so the
    // reasoning stands at index 2.
    expect(reasoning("deepseek-v4")).toEqual([undefined, undefined, "先读文件", undefined, undefined, undefined]);
    expect(reasoning("gpt5").filter(Boolean)).toEqual([]);
  });

  test("models that reason take their cap under another name, and OpenAI's no sampling", () => {
    const kimi = bodyOf({ thinkingKind: "kimi-k3" }, request, 4000);
    expect(kimi).toMatchObject({ max_completion_tokens: 4000, temperature: 0.7 });
    expect(kimi).not.toHaveProperty("max_tokens");

    const gpt = bodyOf({ modelId: "gpt-5.2", defaultTopP: 0.9 }, request, 4000);
    // The whole list of keys is compared, so a temperature or `top_p` that slipped through would
    // fail here, although both were given.
    expect(Object.keys(gpt).sort()).toEqual(["max_completion_tokens", "messages", "model", "tools"]);
    expect(gpt.messages[0].role).toBe("developer");
    // The chat variant shares the "gpt-5" prefix but counts as an ordinary model, and so keeps
    // `max_tokens`.
    expect(bodyOf({ modelId: "gpt-5-chat-latest" }, request, 4000)).toMatchObject({ max_tokens: 4000 });
  });

  test("the author's extra fields have the last word", () => {
    const thinking = { level: "off" as const };
    const extraBody = { thinking: { type: "enabled" }, temperature: 1 };
    // Both extras contradict the request, which turns thinking off and asks for temperature 0.7.
    expect(bodyOf({ thinkingKind: "glm-dynamic-basic", extraBody }, { ...request, thinking })).toMatchObject(extraBody);
  });
});

describe("Anthropic protocol", () => {
  const bodyOf = (change: Partial<ResolvedModel> = {}, asked = request, cap?: number) =>
    sent(buildAnthropicBody({ model: { ...model, protocol: "anthropic-compatible", ...change }, request: asked, cap }));

  test("nothing of a conversation is lost on the way", () => {
    // No cap is passed, yet `max_tokens` is there: unlike the OpenAI body, this one fills in a
    // number. The empty answer is left out instead of getting a placeholder, so two user messages
    // follow each other.
    expect(bodyOf({ defaultTopP: 0.9 })).toEqual({
      model: "m1",
      max_tokens: 16_384,
      system: "你是编辑。\n写中文。",
      temperature: 0.7,
      top_p: 0.9,
      tools: [
        { name: "read", description: "new", input_schema: { type: "object" } },
        { name: "write", description: "w", input_schema: { type: "object" } },
      ],
      messages: [
        {
          role: "user",
          content: [
            { type: "text", text: "这张图" },
            { type: "image", source: { type: "base64", media_type: "image/png", data: "AAAA" } },
          ],
        },
        {
          role: "assistant",
          content: [
            { type: "thinking", thinking: "先读文件", signature: "sig" },
            { type: "text", text: "我看看" },
            { type: "tool_use", id: "c1", name: "read", input: { path: "二" } },
          ],
        },
        { role: "user", content: [{ type: "tool_result", tool_use_id: "c1", content: "从前" }] },
        { role: "user", content: "继续" },
      ],
    });
  });

  test("plain text stays plain, and reasoning without its signature stays here", () => {
    const messages: GenerationMessage[] = [{ role: "assistant", content: "好", reasoning_content: "想" }];
    expect(bodyOf({}, { model: "m1", messages }).messages).toEqual([{ role: "assistant", content: "好" }]);
  });

  test.each<[string, object[]]>([
    [
      "readable and sealed, between texts and calls",
      [
        { type: "redacted_thinking", data: "sealed" },
        { type: "thinking", thinking: "先读文件", signature: "one" },
        { type: "text", text: "我看看" },
        { type: "thinking", thinking: "再读一个", signature: "two" },
        { type: "tool_use", id: "c1", name: "read", input: { path: "一" } },
      ],
    ],
    [
      "a signature alone",
      [
        { type: "thinking", thinking: "", signature: "one" },
        { type: "tool_use", id: "c1", name: "read", input: {} },
      ],
    ],
  ])("signed reasoning goes back as it came: %s", (_, content) => {
    // A full circle: the provider's blocks are read into a result, the result becomes a message of
    // the history, and the body built from it must hold the same blocks in the same order. `told`
    // takes along every field of the result besides text and reasoning, since those two alone
    // could not restore signatures or order.
    const reply = new AnthropicReply(new StreamedAnswer());
    reply.readWhole({ content });
    const { text, reasoning, ...told } = reply.result("m1");
    const message = { role: "assistant", content: text, reasoning_content: reasoning, ...told } as const;
    expect(bodyOf({}, { model: "m1", messages: [message] }).messages).toEqual([{ role: "assistant", content }]);
  });

  test("reasoning that led to nothing ends no message", () => {
    const thought = { role: "assistant", content: "", reasoning_content: "想", reasoningSignature: "sig" } as const;
    // One message remains, the user's; the thought without text or calls was dropped.
    expect(bodyOf({}, { model: "m1", messages: [thought, ...history.slice(-1)] }).messages).toHaveLength(1);
  });

  test("only a request that asks for it marks what is worth caching: the system text and the last message", () => {
    const cache_control = { type: "ephemeral" };
    const marked = bodyOf({}, { ...request, cacheControl: true });
    expect(marked.system).toEqual([{ type: "text", text: "你是编辑。\n写中文。", cache_control }]);
    // The plain string becomes a list with one text block, because the mark needs a block to sit
    // on.
    expect(marked.messages.at(-1).content).toEqual([{ type: "text", text: "继续", cache_control }]);
    // Counted over the whole body, so a mark on a tool or an earlier message would show up as a
    // third.
    expect(JSON.stringify(marked).match(/cache_control/g)).toHaveLength(2);
    expect(JSON.stringify(bodyOf())).not.toContain("cache_control");
  });

  test("calls of a conversation that another provider began get ids and names that are accepted", () => {
    // The dot in the name is not accepted either, and is expected to arrive as an underscore.
    const call = (id: string) => ({ id, name: "functions.read", arguments: "{}" });
    const answer = (...ids: string[]) => ({ role: "assistant", content: "", toolCalls: ids.map(call) }) as const;
    const result = (toolCallId: string, content: string) => ({ role: "tool", toolCallId, content }) as const;
    // "read:0" is malformed, and "c1" is used three times: once in the first answer and twice in
    // the second.
    const messages: GenerationMessage[] = [
      ...[answer("read:0", "c1"), result("read:0", "一"), result("c1", "二")],
      ...[answer("c1", "c1"), result("c1", "三"), result("c1", "四")],
    ];
    const blocks = bodyOf({}, { model: "m1", messages }).messages.flatMap(
      ({ content }: { content: object[] }) => content,
    );
    // The number in a new id starts from how many ids are taken. "read:0" comes first and becomes
    // "call_0", "c1" is kept, and with two taken the repeated "c1" becomes "call_2", then
    // "call_3".
    expect(blocks.flatMap(({ id, name }: { id?: string; name?: string }) => (id ? `${name} ${id}` : []))).toEqual(
      ["call_0", "c1", "call_2", "call_3"].map((id) => `functions_read ${id}`),
    );
    const answered = blocks.flatMap((block: { tool_use_id?: string; content?: string }) =>
      block.tool_use_id ? `${block.tool_use_id} ${block.content}` : [],
    );
    // Results under the same old id are matched to the calls in order: "三" goes to the first "c1"
    // of the second answer, "四" to the second.
    expect(answered).toEqual(["call_0 一", "c1 二", "call_2 三", "call_3 四"]);
  });

  test("penalties are left out, which is said once for each model", () => {
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    // Three bodies for two models make two warnings. What was already said outlasts a single call,
    // so an earlier Anthropic test that set a penalty for "m1" would change the count.
    for (const modelId of ["m1", "m1", "m2"]) {
      expect(bodyOf({ modelId, defaultPresencePenalty: 0.5 })).not.toHaveProperty("presence_penalty");
    }
    expect(warn).toHaveBeenCalledTimes(2);
    warn.mockRestore();
  });
});
