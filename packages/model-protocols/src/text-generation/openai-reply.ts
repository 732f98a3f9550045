import { randomUUID } from "node:crypto";
import {
  type GenerationFinishReason,
  type GenerationUsage,
  parseJson,
  recordOf,
  type TextGenerationResponse,
} from "@tessary/shared-contracts";
import { ProtocolHttpError } from "../failures/protocol-errors";
import { listField, numberField, textField } from "../transport/read-reply";
import type { AnswerReader } from "./chat-exchange";
import type { StreamedAnswer } from "./streamed-answer";
import { ThinkTagSplitter } from "./think-tags";

interface OpenCall {
  index: number;
  /** Missing as long as the provider has not given one. */
  id: string | undefined;
  name: string;
  arguments: string;
  /** Its name has come once more. Arguments behind it are another call's; without them it was an echo. */
  isNamedAgain?: boolean;
}

/** Reads a chat completion from its chunks. A reply that is not streamed reads as one chunk with all of it. */
export class OpenAiReply implements AnswerReader {
  private readonly splitter = new ThinkTagSplitter();
  private readonly calls: OpenCall[] = [];
  private finishReason: GenerationFinishReason | undefined;
  usage: GenerationUsage | undefined;
  private refusal = "";

  constructor(private readonly answer: StreamedAnswer) {}

  read(chunk: Record<string, unknown>): undefined {
    this.usage = usageOf(chunk) ?? this.usage;
    const choice = recordOf(listField(chunk, "choices")?.[0]);
    const piece = choice?.delta ?? choice?.message;
    const reasoning = textField(piece, "reasoning_content") ?? textField(piece, "reasoning");
    if (reasoning) this.answer.add({ type: "reasoning", delta: reasoning });
    for (const delta of this.splitter.push(contentText(piece))) this.answer.add(delta);
    this.refusal += textField(piece, "refusal") ?? "";
    for (const [position, call] of (listField(piece, "tool_calls") ?? []).entries()) this.readCall(call, position);
    const finish = textField(choice, "finish_reason");
    if (finish) {
      this.finishReason = mapFinishReason(finish);
      // The usage may still follow.
      this.answer.isComplete = true;
    }
  }

  readWhole(reply: Record<string, unknown>): void {
    if (!listField(reply, "choices")?.length) throw new ProtocolHttpError("Provider answered without a message", 502);
    this.read(reply);
  }

  /** Some servers never send a finish reason. Others also mark the end when they were left before or in a tool call. */
  get canEndHere(): boolean {
    if (this.usage) return true;
    const areCallsWhole = this.calls.every((call) => !call.arguments || parseJson(call.arguments) !== undefined);
    return areCallsWhole && (this.calls.length > 0 || this.answer.text !== "");
  }

  result(model: string): TextGenerationResponse {
    for (const delta of this.splitter.end()) this.answer.add(delta);
    return {
      model,
      text: this.answer.text,
      reasoning: this.answer.reasoning || undefined,
      refusal: this.refusal || undefined,
      finishReason: this.refusal ? "content_filter" : this.finishReason,
      usage: this.usage,
      toolCalls: this.calls.length
        ? // Without an id of its own, the call's result could not be told from another's.
          this.calls.map(({ id = `call_${randomUUID()}`, name, arguments: input }) => ({
            id,
            name,
            arguments: input || (this.finishReason === "length" ? "" : "{}"),
          }))
        : undefined,
    };
  }

  /**
   * Later pieces of a call repeat its index, and some providers its id too. Others give every call the same index, and
   * a few no id: there a name behind whole arguments begins the next call. Id and name may come with any piece.
   */
  private readCall(piece: unknown, position: number): void {
    const index = numberField(piece, "index") ?? position;
    const id = textField(piece, "id");
    const input = argumentText(recordOf(recordOf(piece)?.function)?.arguments);
    let name = textField(recordOf(piece)?.function, "name");
    let call = this.calls.findLast((open) => open.index === index);
    if (call && !id && name && isFollowedBy(call, name)) call.isNamedAgain = true;
    if (call?.isNamedAgain) {
      name ??= call.name;
      if (name === call.name && !input) return;
    }
    if (!call || call.isNamedAgain || (id && call.id && id !== call.id)) {
      call = { index, id, name: "", arguments: "" };
      this.calls.push(call);
    }
    call.id ??= id;
    if (name && name !== call.name) {
      call.name = name;
      this.answer.add({ type: "tool", delta: "", toolName: name });
    }
    if (!input) return;
    call.arguments += input;
    this.answer.add({ type: "tool", delta: input });
  }
}

/** Some providers cut an answer into parts, as requests may be. */
function contentText(piece: unknown): string {
  const parts = listField(piece, "content") ?? [];
  return textField(piece, "content") ?? parts.map((part) => textField(part, "text") ?? "").join("");
}

/** Whether this name belongs to the next call. Some servers send "{}" first, and then name and arguments. */
function isFollowedBy(call: OpenCall, name: string): boolean {
  const input = recordOf(parseJson(call.arguments));
  return input !== undefined && call.name !== "" && (name !== call.name || Object.keys(input).length > 0);
}

/** JSON text by the protocol, but some servers send the object itself. */
function argumentText(input: unknown): string {
  return typeof input === "string" ? input : recordOf(input) ? JSON.stringify(input) : "";
}

const FINISH_REASONS: Readonly<Record<string, GenerationFinishReason>> = {
  stop: "stop",
  length: "length",
  content_filter: "content_filter",
  tool_calls: "tool_use",
  function_call: "tool_use",
};

function mapFinishReason(reason: string): GenerationFinishReason {
  return FINISH_REASONS[reason] ?? "other";
}

function usageOf(chunk: Record<string, unknown>): GenerationUsage | undefined {
  const usage = recordOf(chunk.usage);
  return (
    usage && {
      promptTokens: numberField(usage, "prompt_tokens"),
      completionTokens: numberField(usage, "completion_tokens"),
      totalTokens: numberField(usage, "total_tokens"),
      cacheReadTokens: numberField(usage.prompt_tokens_details, "cached_tokens"),
    }
  );
}
