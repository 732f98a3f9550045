/*
 * Checks the request built from a stored conversation: calls and results are paired, pinned
 * context and summary come before the messages, images become content parts, and tools are
 * described by JSON schema. The helpers build short conversations, and the pairing test reduces
 * what is sent to short words so that its order can be compared.
 */
import type { SessionMessage } from "@tessary/shared-contracts";
import { expect, it, vi } from "vitest";
import { z } from "zod";
import { logger } from "../runs/logger";
import { messagesToPayload } from "./request-payload";

/**
 * One assistant message that makes a call for each id; a repeated id makes two calls.
 */
const asked = (...ids: string[]): SessionMessage => ({
  id: "a",
  role: "assistant",
  content: "",
  toolCalls: ids.map((id) => ({ id, name: "search", arguments: "{}" })),
  createdAt: 0,
});
/**
 * One tool message may carry several results. Each output names its id, so the test can tell real
 * results from stubs.
 */
const answered = (...ids: string[]): SessionMessage => ({
  id: "t",
  role: "tool",
  content: "found",
  toolResults: ids.map((toolCallId) => ({ toolCallId, toolName: "search", output: `found ${toolCallId}` })),
  createdAt: 0,
});
const payload = (messages: SessionMessage[], more: Partial<Parameters<typeof messagesToPayload>[0]> = {}) =>
  messagesToPayload({ messages, systemPrompt: "你是主编", tools: [], ...more });

// In the first case call 1 has no result and gets a stub, which stands before the result of call
// 2: the order is that of the calls, not of the stored results. When an id is used again in a
// later message, the earlier call gets the stub and the later one the result.
it.each<[string, SessionMessage[], string[]]>([
  ["a call without a result gets one", [asked("1", "2"), answered("2")], ["asks 1 2", "stub 1", "found 2"]],
  [
    "a result whose call was compacted away is dropped",
    [answered("1"), asked("2"), answered("2")],
    ["asks 2", "found 2"],
  ],
  [
    "an id that comes back is answered at its last call",
    [asked("1"), asked("1"), answered("1")],
    ["asks 1", "stub 1", "asks 1", "found 1"],
  ],
  [
    "the results of two calls with one id belong to them in order",
    [asked("1", "1"), answered("1"), asked("2")],
    ["asks 1 1", "found 1", "stub 1", "asks 2", "stub 2"],
  ],
  ["a result ahead of its call answers nothing", [answered("1"), asked("1")], ["found 1", "asks 1", "stub 1"]],
])("sends calls and results in pairs: %s", (_, messages, expected) => {
  vi.spyOn(logger, "debug").mockReturnValue(undefined);
  // Leaves out the system message, which comes first in the payload.
  const sent = payload(messages).messages.slice(1);
  const short = sent.map((message) => {
    if (message.role === "assistant") return `asks ${message.toolCalls?.map(({ id }) => id).join(" ")}`;
    if (message.role !== "tool") return message.role;
    // A stub is recognised by the word "interrupted" in its text, so rewording the stub breaks
    // these cases.
    return message.content.includes("interrupted") ? `stub ${message.toolCallId}` : message.content;
  });
  expect(short).toEqual(expected);
});

it("puts the pinned context and the summary ahead, and images into parts", () => {
  const image = { path: "assets/a.png", b64hash: "ff", name: "a.png", projectPath: "/p" };
  const messages: SessionMessage[] = [
    { id: "1", role: "user", content: "看图", images: [image], createdAt: 0 },
    { id: "2", role: "assistant", content: "一座桥", reasoning: "", kind: "aborted_partial", createdAt: 0 },
  ];
  // Each of the two texts is sent as a user message with an assistant's answer behind it, so the
  // roles still alternate when the real conversation begins with the user.
  const cacheConfig = { pinnedContent: "设定", compactedSummary: "前情" };
  // The image's name, the empty reasoning and the message kind do not reach the request. Only the
  // message with an image has its content split into parts; the other stays a plain string.
  expect(payload(messages, { cacheConfig })).toEqual({
    messages: [
      { role: "system", content: "你是主编" },
      { role: "user", content: "[Pinned Context]\n设定" },
      { role: "assistant", content: "Acknowledged." },
      { role: "user", content: '<history_summary readonly="true">\n前情\n</history_summary>' },
      { role: "assistant", content: "Understood. I will continue based on the context above." },
      {
        role: "user",
        content: [
          { type: "text", text: "看图" },
          { type: "image", image: { path: "assets/a.png", b64hash: "ff", projectPath: "/p" } },
        ],
      },
      { role: "assistant", content: "一座桥" },
    ],
  });
});

it("describes a tool by the schema of what the model writes", () => {
  // The model may leave out both fields, one being optional and the other having a default. A
  // schema of the parsed output would list query as required, so the expected one has no required
  // list.
  const parameters = z.object({
    limit: z.int().min(1).describe("Max lines").optional(),
    query: z.string().default(""),
  });
  const tool = { id: "search", class: "read" as const, description: "Search", parameters, execute: vi.fn() };
  // toEqual fails on any additional key with a value, so the schema must also come without extras
  // such as "$schema".
  expect(payload([], { tools: [tool] }).tools).toEqual([
    {
      type: "function",
      function: {
        name: "search",
        description: "Search",
        parameters: {
          type: "object",
          properties: {
            limit: { type: "integer", minimum: 1, description: "Max lines" },
            query: { type: "string", default: "" },
          },
        },
      },
    },
  ]);
});
