/*
 * Writes a scripted reply in the chat completions protocol, as a single JSON body and as the
 * chunks of a stream, which share id, creation time and model. Tool calls first get their
 * positions and ids, and both forms read from that list. In the stream, reasoning goes before text
 * and text before calls. The finish reason then has a chunk of its own, and `[DONE]` comes last.
 */
import { argumentText, deltasOf, type ModelReply, usageOf, wholeText } from "./scripted-reply";
import type { WireReply } from "./wire-reply";

/** A reply of the chat completions protocol. Usage is streamed only to a client that asked for it. */
export function openAiChatReply(reply: ModelReply, model: string, prompt: string, streamsUsage: boolean): WireReply {
  // In the stream only the first chunk of a call carries its id and name; the later ones are tied
  // to it by `index` alone.
  const calls = (reply.toolCalls ?? []).map((call, index) => ({
    index,
    id: call.id ?? `call_${index + 1}`,
    name: call.name,
    arguments: argumentText(call),
  }));
  const finish = reply.finish ?? (calls.length > 0 ? "tool_calls" : "stop");
  const usage = usageRecord(reply, prompt);
  const reasoning = wholeText(reply.reasoning);
  const head = { id: "chatcmpl-1", created: 1_700_000_000, model };

  // The finish reason stays null in each chunk until the closing one passes it.
  const event = (delta: object, finishReason: string | null = null) =>
    dataEvent({
      ...head,
      object: "chat.completion.chunk",
      choices: [{ index: 0, delta, finish_reason: finishReason }],
    });

  // Without text, `content` is null; empty reasoning and an empty list of calls leave their keys
  // out.
  return {
    json: {
      ...head,
      object: "chat.completion",
      choices: [
        {
          index: 0,
          message: {
            role: "assistant",
            content: wholeText(reply.text) || null,
            ...(reasoning && { reasoning_content: reasoning }),
            ...(calls.length > 0 && {
              tool_calls: calls.map(({ id, name, arguments: input }) => ({
                id,
                type: "function",
                function: { name, arguments: input },
              })),
            }),
          },
          finish_reason: finish,
        },
      ],
      ...(usage && { usage }),
    },
    opening: [event({ role: "assistant", content: "" })],
    deltas: [
      ...deltasOf(reply.reasoning).map((piece) => event({ reasoning_content: piece })),
      ...deltasOf(reply.text).map((piece) => event({ content: piece })),
      ...calls.flatMap(({ index, id, name, arguments: input }) => [
        event({ tool_calls: [{ index, id, type: "function", function: { name, arguments: "" } }] }),
        ...deltasOf(input).map((piece) => event({ tool_calls: [{ index, function: { arguments: piece } }] })),
      ]),
    ],
    closing: [
      event({}, finish),
      ...(usage && streamsUsage ? [dataEvent({ ...head, object: "chat.completion.chunk", choices: [], usage })] : []),
      "data: [DONE]\n\n",
    ],
  };
}

export function openAiStreamError(type: string, message: string): string {
  return dataEvent({ error: { message, type, code: null } });
}

function usageRecord(reply: ModelReply, prompt: string) {
  // Cached tokens are a part of the prompt tokens here: 100 in, 30 of them cached, and 20 out make
  // a total of 120.
  const usage = usageOf(reply, prompt);
  return (
    usage && {
      prompt_tokens: usage.input,
      completion_tokens: usage.output,
      total_tokens: usage.input + usage.output,
      ...(usage.cachedInput !== undefined && { prompt_tokens_details: { cached_tokens: usage.cachedInput } }),
    }
  );
}

/**
 * These events have no `event:` line. `[DONE]` is written by hand above because it is not JSON and
 * would get quotes here.
 */
function dataEvent(data: object): string {
  return `data: ${JSON.stringify(data)}\n\n`;
}
