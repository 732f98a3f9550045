import {
  type GenerationFinishReason,
  type GenerationUsage,
  parseJson,
  recordOf,
  type TextGenerationResponse,
  type ToolCallResult,
} from "@tessary/shared-contracts";
import { listField, numberField, textField } from "../transport/read-reply";
import type { AnswerReader } from "./chat-exchange";
import type { StreamedAnswer } from "./streamed-answer";

const INPUT_COUNTERS = ["input_tokens", "cache_read_input_tokens", "cache_creation_input_tokens"];

/** Reads an answer block by block, from the events of its stream or all at once. */
export class AnthropicReply implements AnswerReader {
  /** Tool calls that are still being written, by the index of their block. */
  private readonly openCalls = new Map<number, ToolCallResult>();
  private readonly calls: ToolCallResult[] = [];
  private readonly counts: Record<string, number> = {};
  private signature = "";
  private stopReason: string | undefined;
  private hasThinkingBlock = false;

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

  /** A whole block has the fields of a delta, but for the input of a tool. */
  readWhole(message: Record<string, unknown>): void {
    this.takeUsage(message.usage);
    this.stopReason = textField(message, "stop_reason");
    for (const [index, block] of (listField(message, "content") ?? []).entries()) {
      this.openBlock(index, block);
      this.readDelta(index, block);
      const input = recordOf(block)?.input;
      if (input) this.readDelta(index, { partial_json: typeof input === "string" ? input : JSON.stringify(input) });
      this.closeBlock(index);
    }
  }

  get showsThinking(): boolean {
    return this.hasThinkingBlock || Boolean(this.answer.reasoning || this.signature);
  }

  result(model: string): TextGenerationResponse {
    return {
      model,
      text: this.answer.text,
      reasoning: this.answer.reasoning || undefined,
      reasoningSignature: this.signature || undefined,
      finishReason: this.stopReason === undefined ? undefined : (FINISH_REASONS[this.stopReason] ?? "other"),
      toolCalls: this.calls.length > 0 ? this.calls : undefined,
      usage: this.usage(),
    };
  }

  private openBlock(index: number, block: unknown): void {
    const type = textField(block, "type");
    if (type === "thinking") {
      this.hasThinkingBlock = true;
      this.signature = "";
    }
    if (type !== "tool_use") return;
    const name = textField(block, "name") ?? "";
    this.openCalls.set(index, { id: textField(block, "id") ?? "", name, arguments: "" });
    if (name) this.answer.add({ type: "tool", delta: "", toolName: name });
  }

  private readDelta(index: number, delta: unknown): void {
    const text = textField(delta, "text");
    const thinking = textField(delta, "thinking");
    const input = textField(delta, "partial_json");
    if (text) this.answer.add({ type: "text", delta: text });
    if (thinking) this.answer.add({ type: "reasoning", delta: thinking });
    this.signature += textField(delta, "signature") ?? "";
    if (!input) return;
    const call = this.openCalls.get(index);
    if (call) call.arguments += input;
    this.answer.add({ type: "tool", delta: input });
  }

  private closeBlock(index: number): void {
    const call = this.openCalls.get(index);
    if (!call) return;
    this.openCalls.delete(index);
    this.calls.push({ ...call, arguments: parseJson(call.arguments) === undefined ? "{}" : call.arguments });
  }

  /** Counts only grow. Some providers know them all at the start, others leave zeros there and tell at the end. */
  private takeUsage(usage: unknown): void {
    for (const counter of [...INPUT_COUNTERS, "output_tokens"]) {
      const count = numberField(usage, counter);
      if (count !== undefined) this.counts[counter] = Math.max(count, this.counts[counter] ?? 0);
    }
  }

  /** Cached tokens are counted beside the others; together they are the prompt. A missing counter stays missing. */
  private usage(): GenerationUsage | undefined {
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

const FINISH_REASONS: Readonly<Record<string, GenerationFinishReason>> = {
  end_turn: "stop",
  stop_sequence: "stop",
  max_tokens: "length",
  tool_use: "tool_use",
};
