import { errorMessage, type SessionMessage, TOKEN_ESTIMATE_CHARS_PER_TOKEN } from "@tessary/shared-contracts";
import type { Summarizer } from "../contracts/model-call";
import { logger } from "../runs/logger";
import { FALLBACK_MIDDLE_COMPRESS_PROMPT } from "./compaction-prompts";
import { keepEnds, keepStart } from "./split-history";
import { COMPACTION_TARGET_TOKENS } from "./token-budget";

export const PER_MESSAGE_CHAR_LIMIT = 150;
export const FALLBACK_BUDGET_RATIO = 0.15;
export const FALLBACK_MAX_TOKENS = Math.floor(COMPACTION_TARGET_TOKENS * FALLBACK_BUDGET_RATIO);
export const FALLBACK_MAX_CHARS = Math.floor(FALLBACK_MAX_TOKENS * TOKEN_ESTIMATE_CHARS_PER_TOKEN);

const MIDDLE_SUMMARY_CHARS = FALLBACK_MAX_CHARS / 2;
const MIDDLE_TRANSCRIPT_CHARS = FALLBACK_MAX_CHARS * 0.4;

/** The messages that say what the work began with, and those that say where it stands, are kept line by line. */
const OPENING_MESSAGES = 4;
const CLOSING_MESSAGES = 20;

/**
 * A summary for when the conversation could not be summarised as a whole. The earlier summary comes first and gets all
 * room that the rest leaves, since nothing else remembers what it stands for.
 */
export async function segmentedFallbackSummary(
  messages: readonly SessionMessage[],
  existingSummary: string | undefined,
  generate: Summarizer,
  abort: AbortSignal,
): Promise<string> {
  const closingFrom = Math.max(OPENING_MESSAGES, messages.length - CLOSING_MESSAGES);
  const middle = messages.slice(OPENING_MESSAGES, closingFrom);
  const recent = [
    "[Earlier conversation]",
    sanitizeMessages(messages.slice(0, OPENING_MESSAGES)),
    middle.length > 0 ? await compressMiddleSegment(middle, generate, abort) : "",
    sanitizeMessages(messages.slice(closingFrom)),
  ]
    .filter((part) => part !== "")
    .join("\n");
  if (!existingSummary) return recent;

  const heading = "[Previous summary]\n";
  const room = FALLBACK_MAX_CHARS - recent.length - heading.length - "\n\n".length;
  return `${heading}${boundPreviousSummary(existingSummary, room)}\n\n${recent}`;
}

function boundPreviousSummary(summary: string, room: number): string {
  return summary.length <= room ? summary : keepEnds(summary, room * 0.6, room * 0.3, "[... summary shortened ...]");
}

/** Never fails: without a model the transcript itself has to do, cut to its ends. */
export async function compressMiddleSegment(
  messages: readonly SessionMessage[],
  generate: Summarizer,
  abort: AbortSignal,
): Promise<string> {
  const transcript = sanitizeMessages(messages);
  try {
    const request: SessionMessage = { id: "middle-compress", role: "user", content: transcript, createdAt: Date.now() };
    const { content } = await generate([request], FALLBACK_MIDDLE_COMPRESS_PROMPT, abort);
    if (content.length <= MIDDLE_SUMMARY_CHARS) return content;
    return `${keepStart(content, MIDDLE_SUMMARY_CHARS)}\n[... middle summary truncated]`;
  } catch (error) {
    const entry = { messageCount: messages.length, err: errorMessage(error) };
    logger.warn(entry, "middle segment compression also failed, hard truncating");
    if (transcript.length <= MIDDLE_TRANSCRIPT_CHARS) return transcript;
    const marker = `[... ${messages.length} messages truncated ...]`;
    return keepEnds(transcript, MIDDLE_TRANSCRIPT_CHARS * 0.4, MIDDLE_TRANSCRIPT_CHARS * 0.5, marker);
  }
}

/** One short line per message, without what tools returned. */
export function sanitizeMessages(messages: readonly SessionMessage[]): string {
  return messages.map((message) => `[${message.role.toUpperCase()}] ${sanitizedText(message)}`).join("\n");
}

function sanitizedText({ role, content, toolCalls = [], toolResults = [] }: SessionMessage): string {
  if (role === "tool" && toolResults.length > 0) {
    return `called ${toolResults.map(({ toolName }) => toolName).join(", ")}`;
  }
  const text = keepStart(content ?? "", PER_MESSAGE_CHAR_LIMIT).replaceAll("\n", " ");
  if (role !== "assistant" || toolCalls.length === 0) return text;
  const tools = `[tools: ${toolCalls.map(({ name }) => name).join(", ")}]`;
  return text ? `${text} ${tools}` : tools;
}
