import {
  type CompactedHistory,
  cutText,
  type SessionMessage,
  TOKEN_ESTIMATE_CHARS_PER_TOKEN,
} from "@tessary/shared-contracts";
import { resolveOverflowWindowTokens } from "./overflow-errors";
import { keepEnds, plainTranscript, splitPoint } from "./split-history";

export const HARD_CUT_PRESERVE_LAST = 2;
/** Some models must get their recent reasoning back, so that more of the conversation has to stay. */
export const REASONING_ROUNDTRIP_PRESERVE_FLOOR = 6;
export const HARD_CUT_SUMMARY_WINDOW_SHARE = 0.25;

export interface HardCutInput {
  messages: readonly SessionMessage[];
  contextWindowTokens: number;
  existingSummary?: string;
  preserveLast?: number;
  reasoningRoundTripRequired?: boolean;
}

export interface HardCut {
  /** The end of the conversation. */
  messages: SessionMessage[];
  summary: string;
  compactedCount: number;
}

/** Makes a conversation short at once and without a model: its end stays, the rest becomes a bounded transcript. */
export function compactConversationHardCut(input: HardCutInput): HardCut {
  const { messages, contextWindowTokens, existingSummary = "", reasoningRoundTripRequired } = input;
  const wanted = input.preserveLast ?? HARD_CUT_PRESERVE_LAST;
  const preserveLast = reasoningRoundTripRequired ? Math.max(wanted, REASONING_ROUNDTRIP_PRESERVE_FLOOR) : wanted;
  const from = splitPoint(messages, preserveLast);
  let to = messages.length;
  // A request must not end with calls that nobody answered.
  while (to - from > 1 && hasToolCalls(messages[to - 1])) to--;

  const transcript = plainTranscript([...messages.slice(0, from), ...messages.slice(to)]);
  const merged = [existingSummary.trim(), transcript].filter((text) => text !== "").join("\n\n");
  return {
    messages: messages.slice(from, to),
    summary: boundSummary(merged, contextWindowTokens),
    compactedCount: messages.length - (to - from),
  };
}

/** In characters. Below that, an answer is not what fills the window. */
const SHORTEST_ANSWER = 500;
const ANSWER_CUT = "\n（内容过长，后面的部分已略去。要看其余的，请分段再读。）";

/** The same messages with the ends of their longest tool answers gone, as far as it takes. */
export function withShorterAnswers(
  messages: readonly SessionMessage[],
  fits: (messages: readonly SessionMessage[]) => boolean,
): SessionMessage[] {
  const lengths = messages.flatMap(({ toolResults = [] }) => toolResults.map(({ output }) => output.length));
  let shortened = [...messages];
  for (let limit = Math.max(0, ...lengths) / 2; limit > SHORTEST_ANSWER && !fits(shortened); limit /= 2) {
    shortened = messages.map((message) => {
      if (!message.toolResults?.some(({ output }) => output.length > limit)) return message;
      const cut = (text: string) => cutText(text, limit, ANSWER_CUT);
      const toolResults = message.toolResults.map((result) => ({ ...result, output: cut(result.output) }));
      return { ...message, content: cut(message.content), toolResults };
    });
  }
  return shortened;
}

function hasToolCalls(message: SessionMessage | undefined): boolean {
  return message?.role === "assistant" && (message.toolCalls?.length ?? 0) > 0;
}

function boundSummary(text: string, windowTokens: number): string {
  const limit = Math.floor(windowTokens * HARD_CUT_SUMMARY_WINDOW_SHARE * TOKEN_ESTIMATE_CHARS_PER_TOKEN);
  if (limit <= 0 || text.length <= limit) return text;
  const marker = `[... 硬截断摘要中段省略（${text.length} 字符 → ${limit} 预算）...]`;
  return keepEnds(text, limit * 0.6, limit * 0.3, marker);
}

export interface OverflowCutInput extends Omit<HardCutInput, "contextWindowTokens" | "preserveLast"> {
  err: unknown;
  injectedWindowTokens?: number;
}

/** After the provider refused a request as too long: the window that its error names decides how much may stay. */
export function hardCutForOverflow(input: OverflowCutInput): HardCut & { windowTokens: number } {
  const { err, injectedWindowTokens, ...conversation } = input;
  const windowTokens = resolveOverflowWindowTokens(err, injectedWindowTokens);
  return { ...compactConversationHardCut({ ...conversation, contextWindowTokens: windowTokens }), windowTokens };
}

/** The whole conversation as a transcript and its last messages, for a snapshot to go on from later. */
export function compactConversation(input: {
  sessionId: string;
  messages: readonly SessionMessage[];
  preserveLast?: number;
}): CompactedHistory {
  const { sessionId, messages, preserveLast = HARD_CUT_PRESERVE_LAST } = input;
  const from = Math.max(0, messages.length - preserveLast);
  return { sessionId, summary: plainTranscript(messages.slice(0, from)), tail: messages.slice(from) };
}
