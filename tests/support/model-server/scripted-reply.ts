/** What a request gets: the words of a model, or one of the ways in which providers fail. */
export type ScriptedReply = string | ModelReply | HttpRefusal | ParameterRefusal | RawReply | DeadConnection;

export interface ModelReply {
  /** A list is streamed one delta an item; a plain text is cut into short deltas. */
  text?: string | readonly string[];
  reasoning?: string | readonly string[];
  /** Closes the thinking block of the Anthropic protocol; the other protocol has none. */
  reasoningSignature?: string;
  toolCalls?: readonly ToolCall[];
  /** Follows from the reply when left out: "tool_calls" with tool calls, else "stop". */
  finish?: "stop" | "length" | "tool_calls" | "content_filter";
  /** `null` when the provider reports none. Left out, it is counted from the texts. */
  usage?: TokenUsage | null;
  firstByteAfterMs?: number;
  /** The wait before every further delta. */
  pauseMs?: number;
  /** Sends the stream in pieces of this size, across events and characters, as networks do. */
  bytesPerWrite?: number;
  breakOff?: BreakOff;
}

export interface ToolCall {
  name: string;
  /** A text is sent as it stands, so that a model's broken JSON can be played. */
  input: unknown;
  id?: string;
}

export interface TokenUsage {
  /** All tokens of the prompt, the cached ones included. */
  input: number;
  output: number;
  cachedInput?: number;
}

/** The reply ends after so many characters of its text. */
export interface BreakOff {
  afterCharacters: number;
  /**
   * "connection-lost" cuts through the bytes of the next character, "ended-early" closes in good order but without
   * the closing events, "stalled" keeps the connection open and silent, and an error is reported as an event.
   */
  how: "connection-lost" | "ended-early" | "stalled" | { error: string; message?: string };
}

/** A failing status with the body that the protocol gives it. */
export interface HttpRefusal {
  status: number;
  message?: string;
  /** The header of that name: seconds or a date. */
  retryAfter?: string;
}

/** A status 400 in the words that providers use. */
export interface ParameterRefusal {
  refuses: "max_tokens" | "thinking" | "context-length";
  /** The number that the refusal names as allowed. */
  allowed?: number;
}

/** Any body at all: garbage, a page of a proxy, or the JSON of a provider with habits of its own. */
export interface RawReply {
  raw: string | Uint8Array;
  contentType?: string;
}

export interface DeadConnection {
  /** "silent" takes the request and never answers; "reset" breaks the connection. */
  connection: "silent" | "reset";
}

/** The deltas in which a text is streamed. */
export function deltasOf(text: string | readonly string[] | undefined): string[] {
  if (text === undefined) return [];
  if (typeof text !== "string") return [...text];
  return text.match(/.{1,8}/gsu) ?? [];
}

/** The deltas up to `count` characters of their text. */
export function firstCharacters(deltas: readonly string[], count: number): string[] {
  const kept: string[] = [];
  let room = count;
  for (const delta of deltas) {
    if (room <= 0) break;
    const characters = [...delta].slice(0, room);
    kept.push(characters.join(""));
    room -= characters.length;
  }
  return kept;
}

export function wholeText(text: string | readonly string[] | undefined): string {
  return typeof text === "string" ? text : (text ?? []).join("");
}

/** Arguments as the wire carries them. */
export function argumentText(call: ToolCall): string {
  return typeof call.input === "string" ? call.input : JSON.stringify(call.input ?? {});
}

/** The reported usage, or one in proportion to the texts. */
export function usageOf(reply: ModelReply, prompt: string): TokenUsage | null {
  if (reply.usage !== undefined) return reply.usage;
  const answer =
    wholeText(reply.reasoning) + wholeText(reply.text) + (reply.toolCalls ?? []).map(argumentText).join("");
  return { input: roughTokens(prompt), output: roughTokens(answer) };
}

function roughTokens(text: string): number {
  return Math.ceil(text.length / 1.5);
}
