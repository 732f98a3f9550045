import {
  type GenerationFinishReason,
  type GenerationUsage,
  type ReasoningBlock,
  recordOf,
  type TextGenerationResponse,
  type ToolCallResult,
} from "@tessary/shared-contracts";
import { ProtocolHttpError } from "../failures/protocol-errors";
import { listField, numberField, textField } from "../transport/read-reply";
import type { AnswerReader } from "./chat-exchange";
import type { StreamedAnswer } from "./streamed-answer";

const INPUT_COUNTERS = ["input_tokens", "cache_read_input_tokens", "cache_creation_input_tokens"];

interface OpenCall extends ToolCallResult {
  /** Some relays send the whole input with the block's opening, and no pieces of it. */
  openingInput: unknown;
}

type ThinkingBlock = Extract<ReasoningBlock, { type: "thinking" }>;

/** Reads an answer block by block, from the events of its stream or all at once. */
export class AnthropicReply implements AnswerReader {
  /** Tool calls that are still being written, by the index of their block. */
  private readonly openCalls = new Map<number, OpenCall>();
  private readonly calls: ToolCallResult[] = [];
  private readonly reasoningBlocks: ReasoningBlock[] = [];
  private openThinking: ThinkingBlock | undefined;
  private readonly counts: Record<string, number> = {};
  private stopReason: string | undefined;

  constructor(private readonly answer: StreamedAnswer) {}

  read(event: Record<string, unknown>): "stop" | undefined {
    const index = numberField(event, "index") ?? -1;
    switch (event.type) {
      case "message_start":
        this.takeUsage(recordOf(event.message)?.usage);
        break;
      case "content_block_start":
        this.openBlock(index, event.content_block);
        break;
      case "content_block_delta":
        this.readDelta(index, event.delta);
        break;
      case "content_block_stop":
        this.closeBlock(index);
        break;
      case "message_delta":
        this.stopReason = textField(event.delta, "stop_reason") ?? this.stopReason;
        this.takeUsage(event.usage);
        break;
      case "message_stop":
        this.answer.isComplete = true;
        return "stop";
    }
    return undefined;
  }

  readWhole(message: Record<string, unknown>): void {
    const blocks = listField(message, "content");
    if (!blocks) throw new ProtocolHttpError("Provider answered without a message", 502);
    this.takeUsage(message.usage);
    this.stopReason = textField(message, "stop_reason");
    for (const [index, block] of blocks.entries()) {
      this.openBlock(index, block);
      this.closeBlock(index);
    }
  }

  get showsThinking(): boolean {
    return this.reasoningBlocks.length > 0 || this.answer.reasoning !== "";
  }

  result(model: string): TextGenerationResponse {
    // The answer was cut off in the middle of these: whoever runs them has to see how far they came.
    for (const { id, name, arguments: input } of this.openCalls.values())
      this.calls.push({ id, name, arguments: input });
    this.openCalls.clear();
    const signed = this.reasoningBlocks.filter((block) => block.type !== "thinking" || block.signature);
    return {
      model,
      text: this.answer.text,
      reasoning: this.answer.reasoning || undefined,
      reasoningSignature: signed.findLast((block) => block.type === "thinking")?.signature,
      reasoningBlocks: isToldByTextAndSignature(signed, this.answer.reasoning) ? undefined : signed,
      finishReason: this.stopReason === undefined ? undefined : (FINISH_REASONS[this.stopReason] ?? "other"),
      toolCalls: this.calls.length > 0 ? this.calls : undefined,
      usage: this.usage,
    };
  }

  /** An opening can hold the beginning of the block, and in an answer that is not streamed holds all of it. */
  private openBlock(index: number, block: unknown): void {
    const type = textField(block, "type");
    const place = { charactersBefore: this.answer.text.length, callsBefore: this.calls.length };
    if (type === "thinking") {
      this.openThinking = { type, thinking: "", signature: "", ...place };
      this.reasoningBlocks.push(this.openThinking);
    } else if (type === "redacted_thinking") {
      const data = textField(block, "data");
      if (data) this.reasoningBlocks.push({ type, data, ...place });
    } else if (type === "tool_use") {
      const name = textField(block, "name") ?? "";
      const openingInput = recordOf(block)?.input;
      this.openCalls.set(index, { id: textField(block, "id") ?? "", name, arguments: "", openingInput });
      if (name) this.answer.add({ type: "tool", delta: "", toolName: name });
    }
    this.readDelta(index, block);
  }

  private readDelta(index: number, delta: unknown): void {
    const text = textField(delta, "text");
    const thinking = textField(delta, "thinking");
    const input = textField(delta, "partial_json");
    if (text) this.answer.add({ type: "text", delta: text });
    if (thinking) this.answer.add({ type: "reasoning", delta: thinking });
    if (this.openThinking) {
      this.openThinking.thinking += thinking ?? "";
      this.openThinking.signature += textField(delta, "signature") ?? "";
    }
    if (input) this.addInput(this.openCalls.get(index), input);
  }

  private addInput(call: OpenCall | undefined, input: string): void {
    if (call) call.arguments += input;
    this.answer.add({ type: "tool", delta: input });
  }

  private closeBlock(index: number): void {
    this.openThinking = undefined;
    const call = this.openCalls.get(index);
    if (!call) return;
    this.openCalls.delete(index);
    const { id, name, openingInput } = call;
    if (!call.arguments && openingInput) {
      this.addInput(call, typeof openingInput === "string" ? openingInput : JSON.stringify(openingInput));
    }
    this.calls.push({ id, name, arguments: call.arguments || "{}" });
  }

  /**
   * The prompt's counts only grow: some providers know them all at the start, others leave zeros there and tell at the
   * end. What was written is counted anew each time, and the last count is the bill.
   */
  private takeUsage(usage: unknown): void {
    for (const counter of INPUT_COUNTERS) {
      const count = numberField(usage, counter);
      if (count !== undefined) this.counts[counter] = Math.max(count, this.counts[counter] ?? 0);
    }
    const written = numberField(usage, "output_tokens");
    if (written !== undefined) this.counts.output_tokens = written;
  }

  /** Cached tokens are counted beside the others; together they are the prompt. A missing counter stays missing. */
  get usage(): GenerationUsage | undefined {
    const { counts } = this;
    if (Object.keys(counts).length === 0) return undefined;
    const input = INPUT_COUNTERS.flatMap((counter) => counts[counter] ?? []);
    const promptTokens = input.length > 0 ? input.reduce((sum, count) => sum + count) : undefined;
    const completionTokens = counts.output_tokens;
    return {
      promptTokens,
      completionTokens,
      cacheReadTokens: counts.cache_read_input_tokens,
      totalTokens:
        promptTokens === undefined || completionTokens === undefined ? undefined : promptTokens + completionTokens,
    };
  }
}

/** The usual case: one readable block ahead of everything else, or none. */
function isToldByTextAndSignature([first, ...others]: readonly ReasoningBlock[], reasoning: string): boolean {
  if (!first) return true;
  const isAllReasoning = first.type === "thinking" && first.thinking !== "" && first.thinking === reasoning;
  return isAllReasoning && others.length === 0 && first.charactersBefore === 0 && first.callsBefore === 0;
}

const FINISH_REASONS: Readonly<Record<string, GenerationFinishReason>> = {
  end_turn: "stop",
  stop_sequence: "stop",
  max_tokens: "length",
  tool_use: "tool_use",
  refusal: "content_filter",
};
