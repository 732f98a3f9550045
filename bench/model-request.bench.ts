/*
 * Times turning a long conversation into one model request. Each of 5,000 steps gives an assistant
 * message with two tool calls and a tool message with both results. The baseline copies every
 * message shallowly, so the ratio tells how far the conversion is from merely touching the data
 * once.
 */
import type { SessionMessage } from "@tessary/shared-contracts";
import { z } from "zod";
import { messagesToPayload } from "../packages/desktop-agent/src/model-calls/request-payload";
import { defineTool } from "../packages/desktop-agent/src/tools/define-tool";
import { measure } from "./measure";

// Models count their calls from the start again in every answer, so that the same few ids come back all the time.
const messages = Array.from({ length: 5_000 }, (_, step): SessionMessage[] => {
  const calls = ["call_0", "call_1"].map((id) => ({ id, name: "read_file", arguments: "{}" }));
  // The ids agree within a step but recur in all 5,000, so an id alone does not tell which call a
  // result belongs to.
  const results = calls.map(({ id }) => ({ toolCallId: id, toolName: "read_file", output: `第${step}章` }));
  return [
    { id: `ask-${step}`, role: "assistant", content: "", toolCalls: calls, createdAt: step },
    { id: `read-${step}`, role: "tool", content: "", toolResults: results, createdAt: step },
  ];
}).flat();

/**
 * A union inside an array inside an object: all 92 tools share it, so their parameters are nested
 * and not just flat fields.
 */
const change = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add"), id: z.string(), order: z.int().min(0) }),
  z.object({ op: z.literal("remove"), id: z.string() }),
]);
const tools = Array.from({ length: 92 }, (_, at) =>
  defineTool({
    id: `tool_${at}`,
    class: "read",
    description: "",
    parameters: z.object({ changes: z.array(change) }),
    execute: async () => ({ title: "", output: "" }),
  }),
);

await measure(
  "request of 10,000 messages and 92 tools",
  () => messagesToPayload({ messages, systemPrompt: "", tools }),
  { limitMs: 50, baseline: () => messages.map((message) => ({ ...message })) },
);
