/*
 * Turns a chat request into the body of an Anthropic messages request. The history is converted
 * message by message, system text moves to a field of its own, and tools get this protocol's field
 * names. Assistant messages need the most care, because signed reasoning has to return to the
 * exact place between text and tool calls where it arose. Cache marks, thinking controls and the
 * model's extra fields are added around that.
 */
import type { GenerationMessage, GenerationPart, ReasoningBlock, ResolvedModel } from "@tessary/shared-contracts";
import { ANTHROPIC_FALLBACK_MAX_TOKENS } from "../request-limits/output-cap";
import { mergeExtraBody } from "../thinking/extra-body";
import { applyThinkingControls, type RequestBody } from "../thinking/thinking-controls";
import { warnOnce } from "../warn-once";
import type { ChatRequest } from "./chat-exchange";
import { acceptedToolName, withUniqueCallIds } from "./history-rules";
import { requestTools, systemText } from "./request-fields";
import { parseToolArguments } from "./tool-arguments";

type Block = { type: string } & Record<string, unknown>;

/**
 * There are only two roles on the wire: a tool's result travels as a user message, and system text
 * is not a message at all.
 */
interface WireMessage {
  role: "user" | "assistant";
  content: string | Block[];
}

type AssistantMessage = Extract<GenerationMessage, { role: "assistant" }>;

/** Asks the provider to keep the prompt up to this block for the next request. */
const cacheMark = { cache_control: { type: "ephemeral" } };

/** The body of a messages request. */
export function buildAnthropicBody({ model, request, cap = ANTHROPIC_FALLBACK_MAX_TOKENS }: ChatRequest): RequestBody {
  // Messages that convert to undefined, such as system ones, become an empty list here and so
  // vanish from the result.
  const messages = withUniqueCallIds(request.messages).flatMap((message) => wireMessage(message) ?? []);
  const system = systemText(request);
  const body: RequestBody = {
    model: model.modelId,
    max_tokens: cap,
    messages: request.cacheControl ? withCacheMarkOnTail(messages) : messages,
    system: request.cacheControl && system ? [{ ...textBlock(system), ...cacheMark }] : system,
    temperature: request.temperature,
    top_p: model.defaultTopP,
    tools: requestTools(request)?.map(({ function: { name, description, parameters } }) => ({
      name,
      description,
      input_schema: parameters,
    })),
  };
  warnPenaltySkipOnce(model);
  // Both calls change the finished body in place. The extra fields come last, so they meet
  // whatever the thinking controls have set.
  applyThinkingControls(body, model, request.thinking);
  mergeExtraBody(body, model.extraBody ?? {});
  return body;
}

function wireMessage(message: GenerationMessage): WireMessage | undefined {
  switch (message.role) {
    case "system":
      return undefined;
    case "user":
      return {
        role: "user",
        content: typeof message.content === "string" ? message.content : message.content.map(partBlock),
      };
    case "tool":
      return {
        role: "user",
        content: [{ type: "tool_result", tool_use_id: message.toolCallId, content: message.content }],
      };
    case "assistant":
      return assistantMessage(message);
  }
}

/** Nothing for a message with nothing to carry: one empty or blank text, and the whole conversation is refused. */
function assistantMessage(message: AssistantMessage): WireMessage | undefined {
  const { content, toolCalls = [] } = message;
  const blocks: Block[] = [];
  let characters = 0;
  let calls = 0;
  // Writes out the text and calls between the last position and the given one, then moves both
  // positions on. For "Hello world" with a reasoning block at 5 characters and 1 call, the order
  // is "Hello", the first call, the reasoning, " world", then the remaining calls.
  const tellUpTo = (textEnd: number, callsEnd: number) => {
    const text = content.slice(characters, textEnd);
    if (text.trim()) blocks.push(textBlock(text));
    for (const { id, name, arguments: input } of toolCalls.slice(calls, callsEnd)) {
      blocks.push({ type: "tool_use", id, name: acceptedToolName(name), input: parseToolArguments(input) });
    }
    // Moves on even when the text was blank and skipped, so the next slice starts at the right
    // place.
    characters = textEnd;
    calls = callsEnd;
  };
  // The two positions are taken off here and are not sent. They must not decrease from block to
  // block: a smaller one would move the start back and repeat text.
  for (const { charactersBefore, callsBefore, ...block } of signedReasoning(message)) {
    tellUpTo(charactersBefore, callsBefore);
    blocks.push(block);
  }
  tellUpTo(content.length, toolCalls.length);

  // Reasoning that led to nothing may not end a message.
  const told = blocks.slice(0, blocks.findLastIndex(({ type }) => type === "text" || type === "tool_use") + 1);
  // With no text and no call, findLastIndex gives -1, the slice is empty and the message is left
  // out.
  if (told.length === 0) return undefined;
  const isPlainText = told.length === 1 && told[0]?.type === "text";
  return { role: "assistant", content: isPlainText ? content : told };
}

/** Reasoning without a signature stays here: providers refuse it. */
function signedReasoning(message: AssistantMessage): readonly ReasoningBlock[] {
  const { reasoningBlocks, reasoning_content: thinking, reasoningSignature: signature } = message;
  // An empty list counts as present too: then no reasoning is sent, even if the two single fields
  // are filled.
  if (reasoningBlocks) return reasoningBlocks;
  // The single fields hold no position, so their block is placed ahead of all text and calls.
  return thinking && signature ? [{ type: "thinking", thinking, signature, charactersBefore: 0, callsBefore: 0 }] : [];
}

function partBlock(part: GenerationPart): Block {
  if (part.type === "text") return textBlock(part.text);
  const { mimeType, b64Json } = part.image;
  return { type: "image", source: { type: "base64", media_type: mimeType, data: b64Json } };
}

function textBlock(text: string): Block {
  return { type: "text", text };
}

function withCacheMarkOnTail(messages: WireMessage[]): WireMessage[] {
  const last = messages.at(-1);
  // An empty conversation or an empty last message has no block to carry the mark.
  if (!last?.content) return messages;
  const blocks = typeof last.content === "string" ? [textBlock(last.content)] : last.content;
  // A plain string has become one block by now, as only blocks can be marked. The last block is
  // copied, so the list passed in stays as it was.
  const marked = blocks.map((block, index) => (index === blocks.length - 1 ? { ...block, ...cacheMark } : block));
  return [...messages.slice(0, -1), { ...last, content: marked }];
}

function warnPenaltySkipOnce({
  keyId,
  modelId,
  defaultFrequencyPenalty: frequency,
  defaultPresencePenalty: presence,
}: ResolvedModel): void {
  // A default of 0 is still a set value and leads to the warning.
  if (frequency === undefined && presence === undefined) return;
  warnOnce(
    keyId,
    "[model-protocols] frequency/presence penalty defaults are not accepted by the Anthropic Messages API; " +
      `dropping them (model ${modelId})`,
  );
}
