/*
 * Turns a scripted reply into the messages protocol, both as one JSON body and as the events of a
 * stream. Both forms come from one list of blocks, in which a block holds its finished shape, its
 * empty opening shape and the deltas that lead from one to the other. The place of a block in that
 * list becomes its `index` in the stream. The events are returned as text in three groups, to be
 * written in the order opening, deltas, closing.
 */
import { argumentText, deltasOf, type ModelReply, type ToolCall, usageOf, wholeText } from "./scripted-reply";
import type { WireReply } from "./wire-reply";

const stopReasons = { stop: "end_turn", length: "max_tokens", tool_calls: "tool_use", content_filter: "refusal" };

/** A reply of the messages protocol: thinking, then text, then one block for each tool call. */
export function anthropicMessagesReply(reply: ModelReply, model: string, prompt: string): WireReply {
  const calls = reply.toolCalls ?? [];
  // A scripted `finish` wins even over tool calls. Without one, a reply with a call ends in
  // "tool_use" and a reply of text alone in "end_turn".
  const stopReason = stopReasons[reply.finish ?? (calls.length > 0 ? "tool_calls" : "stop")];
  // When this is `null`, the spreads below add nothing, so the key is absent rather than null.
  const usage = usageRecord(reply, prompt);
  const head = { id: "msg_1", type: "message", role: "assistant", model };
  const blocks = contentBlocks(reply);

  // For a text and one call, the deltas run: start 0, text pieces, stop 0, start 1, argument
  // pieces. Stop 1 then leads the closing events.
  const events = blocks.map(({ start, deltas }, index) => ({
    open: streamEvent("content_block_start", { index, content_block: start }),
    deltas: deltas.map((delta) => streamEvent("content_block_delta", { index, delta })),
    close: streamEvent("content_block_stop", { index }),
  }));

  return {
    json: {
      ...head,
      content: blocks.map((block) => block.whole),
      stop_reason: stopReason,
      stop_sequence: null,
      ...(usage && { usage }),
    },
    opening: [
      streamEvent("message_start", {
        message: {
          ...head,
          content: [],
          stop_reason: null,
          stop_sequence: null,
          ...(usage && { usage: { ...usage, output_tokens: 1 } }),
        },
      }),
      streamEvent("ping", {}),
    ],
    // The last block is closed with the message, so that the list ends with a delta where a reply can break off.
    deltas: events.flatMap(({ open, deltas, close }, index) => [
      open,
      ...deltas,
      ...(index < events.length - 1 ? [close] : []),
    ]),
    closing: [
      ...events.slice(-1).map(({ close }) => close),
      streamEvent("message_delta", {
        delta: { stop_reason: stopReason, stop_sequence: null },
        ...(usage && { usage: { output_tokens: usage.output_tokens } }),
      }),
      streamEvent("message_stop", {}),
    ],
  };
}

export function anthropicStreamError(type: string, message: string): string {
  return streamEvent("error", { error: { type, message } });
}

interface ContentBlock {
  whole: object;
  start: object;
  deltas: object[];
}

function contentBlocks(reply: ModelReply): ContentBlock[] {
  const blocks: ContentBlock[] = [];
  const thinking = wholeText(reply.reasoning);
  const text = wholeText(reply.text);
  if (thinking) {
    // Without a signature the block still carries an empty one, but no signature delta is
    // streamed. With one, it follows the last piece of thinking.
    const signature = reply.reasoningSignature ?? "";
    blocks.push({
      whole: { type: "thinking", thinking, signature },
      start: { type: "thinking", thinking: "", signature: "" },
      deltas: [
        ...deltasOf(reply.reasoning).map((piece) => ({ type: "thinking_delta", thinking: piece })),
        ...(signature ? [{ type: "signature_delta", signature }] : []),
      ],
    });
  }
  // An empty text makes no block, so a reply of calls alone has its first call at index 0.
  if (text) {
    blocks.push({
      whole: { type: "text", text },
      start: { type: "text", text: "" },
      deltas: deltasOf(reply.text).map((piece) => ({ type: "text_delta", text: piece })),
    });
  }
  return [...blocks, ...(reply.toolCalls ?? []).map(toolBlock)];
}

/**
 * The index counts calls only: the first one without an id is "toolu_1" even behind thinking and
 * text. The input `{ city: "Rome" }` is streamed as `{"city":` and `"Rome"}`, which a client must
 * join before parsing.
 */
function toolBlock(call: ToolCall, index: number): ContentBlock {
  const head = { type: "tool_use", id: call.id ?? `toolu_${index + 1}`, name: call.name };
  return {
    whole: { ...head, input: call.input ?? {} },
    start: { ...head, input: {} },
    deltas: deltasOf(argumentText(call)).map((piece) => ({ type: "input_json_delta", partial_json: piece })),
  };
}

/** Here the cached tokens are counted beside the others, not among them. */
function usageRecord(reply: ModelReply, prompt: string) {
  // With an input of 100 and 30 of it cached, `input_tokens` is 70 and `cache_read_input_tokens`
  // 30. A cached count of 0 still writes both cache fields; only a missing one omits them.
  const usage = usageOf(reply, prompt);
  return (
    usage && {
      input_tokens: usage.input - (usage.cachedInput ?? 0),
      ...(usage.cachedInput !== undefined && {
        cache_read_input_tokens: usage.cachedInput,
        cache_creation_input_tokens: 0,
      }),
      output_tokens: usage.output,
    }
  );
}

/**
 * The blank line ends the event. JSON escapes line breaks within texts, so the data stays on its
 * single line.
 */
function streamEvent(type: string, fields: object): string {
  return `event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`;
}
