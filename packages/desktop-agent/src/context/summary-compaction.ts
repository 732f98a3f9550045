/*
 * Splits a conversation into an older part, which becomes a summary, and a recent part, which is
 * returned unchanged. The older messages are written out as one transcript, with the earlier
 * summary in front, and sent to the model as a single user message. A reply that is too long is
 * cut, and a failed or blank one leads to the segmented fallback or, with needsModel, to an error.
 * Nothing is stored here: the caller has to replace its earlier summary with the returned one,
 * which already takes it in.
 */
import { errorMessage, type SessionMessage, TOKEN_ESTIMATE_CHARS_PER_TOKEN } from "@tessary/shared-contracts";
import type { Summarizer } from "../contracts/model-call";
import { logger } from "../runs/logger";
import { SUMMARIZATION_SYSTEM_PROMPT } from "./compaction-prompts";
import { segmentedFallbackSummary } from "./segmented-fallback";
import { keepStart, splitPoint } from "./split-history";
import { COMPACTION_TARGET_TOKENS, estimateMessagesTokens, estimateTokens } from "./token-budget";

export const COMPACTION_PRESERVE_RECENT = 6;
const SUMMARY_SHARE_OF_TARGET = 0.3;
/**
 * 500,000 tokens × 3.5 characters × 0.3, about 525,000 characters or 150,000 tokens.
 */
export const MAX_SUMMARY_CHARS = COMPACTION_TARGET_TOKENS * TOKEN_ESTIMATE_CHARS_PER_TOKEN * SUMMARY_SHARE_OF_TARGET;
/** Characters of a tool's output that the summariser gets to see. */
export const TOOL_OUTPUT_TRUNCATE_THRESHOLD = 500;
/** What callers meter their summarisation calls under. */
export const CONTEXT_SUMMARY_TASK_TYPE = "context-summary";

export interface SummaryCompactionOptions {
  /** Only for a warning when the result is still larger. */
  targetTokens?: number;
  /**
   * A lower bound: more are kept when the split would otherwise fall on a tool message.
   */
  preserveRecent?: number;
  existingSummary?: string;
  generate: Summarizer;
  abort: AbortSignal;
  /** Fail rather than make up for a model that does not answer. */
  needsModel?: boolean;
}

export interface SummaryCompaction {
  summary: string;
  retainedMessages: SessionMessage[];
  /**
   * Zero means that the model was not asked and the summary is the earlier one, or empty if there
   * was none.
   */
  compactedCount: number;
  estimatedSavedTokens: number;
}

/**
 * Has a model summarise all but the recent messages. The earlier summary goes in with them, so that the new one replaces
 * it. A model that fails is made up for by a rougher summary, unless the caller needs a real one.
 */
export async function compactWithSummarization(
  messages: readonly SessionMessage[],
  options: SummaryCompactionOptions,
): Promise<SummaryCompaction> {
  const { targetTokens = COMPACTION_TARGET_TOKENS, preserveRecent = COMPACTION_PRESERVE_RECENT } = options;
  // With ten messages and six to preserve, the split is at 4. If message 4 answers a tool call
  // made in message 3, it moves to 3, so that call and answer stay together.
  const split = splitPoint(messages, preserveRecent);
  const older = messages.slice(0, split);
  const retainedMessages = messages.slice(split);
  // A conversation of no more than preserveRecent messages ends here, without a call to the model.
  if (older.length === 0) {
    return { summary: options.existingSummary ?? "", retainedMessages, compactedCount: 0, estimatedSavedTokens: 0 };
  }

  const summary = await summarize(older, options);
  const summaryTokens = estimateTokens(summary);
  const remainingTokens = summaryTokens + estimateMessagesTokens(retainedMessages);
  if (remainingTokens > targetTokens && retainedMessages.length > 2) {
    const entry = { remainingTokens, targetTokens, retained: retainedMessages.length };
    logger.warn(entry, "post-compaction still over target; consider increasing preserveRecent trim");
  }
  // A summary that also carries the earlier one may be longer than the messages it replaces; the
  // saving is then given as 0, not as a negative number.
  const estimatedSavedTokens = Math.max(0, estimateMessagesTokens(older) - summaryTokens);
  return { summary, retainedMessages, compactedCount: older.length, estimatedSavedTokens };
}

async function summarize(messages: readonly SessionMessage[], options: SummaryCompactionOptions): Promise<string> {
  const { existingSummary, generate, abort, needsModel } = options;
  try {
    const content = serializeForSummarization(messages, existingSummary);
    const request: SessionMessage = { id: "summarize-request", role: "user", content, createdAt: Date.now() };
    const reply = await generate([request], SUMMARIZATION_SYSTEM_PROMPT, abort);
    // Thrown into the catch below, so that a blank reply is handled like a failed call. Accepted
    // as it is, it would replace the older messages with nothing.
    if (reply.content.trim() === "") throw new Error("the model has answered nothing");
    if (reply.content.length <= MAX_SUMMARY_CHARS) return reply.content;
    return `${keepStart(reply.content, MAX_SUMMARY_CHARS)}\n[... summary truncated to fit budget]`;
  } catch (error) {
    // Has to come before the fallback, which would otherwise hide the failure from a caller that
    // asked for a real summary.
    if (needsModel) throw error;
    logger.error({ err: errorMessage(error) }, "summarization failed, falling back to segmented compaction");
    return segmentedFallbackSummary(messages, existingSummary, generate, abort);
  }
}

export function serializeForSummarization(messages: readonly SessionMessage[], existingSummary?: string): string {
  const parts = messages.flatMap(transcriptParts);
  if (existingSummary) {
    // The two labels let the model tell what is already condensed from what it still has to work
    // in.
    parts.unshift(`[Previous summary]\n${existingSummary}\n`, "[New messages to incorporate into the summary]\n");
  }
  return parts.join("\n");
}

function transcriptParts({ role, content, toolCalls = [], toolResults = [] }: SessionMessage): string[] {
  // The outputs are taken from the results, and the message's own content is left out, as it would
  // only repeat them.
  if (role === "tool" && toolResults.length > 0) {
    return toolResults.map(({ toolName, output }) => `tool: [${toolName}]${toolOutputExcerpt(output)}`);
  }
  if (role === "assistant" && toolCalls.length > 0) {
    const tools = toolCalls.map(({ name }) => name).join(", ");
    // With empty content, the line consists of the tool names alone, without a blank line before
    // them.
    return [`assistant: ${content && `${content}\n`}[called tools: ${tools}]`];
  }
  return [`${role}: ${content}`];
}

function toolOutputExcerpt(output: string): string {
  // An output of exactly 500 characters goes in whole. One of 1,200 is cut to its beginning, with
  // its full length given, so that the model knows how much it does not see.
  if (output.length <= TOOL_OUTPUT_TRUNCATE_THRESHOLD) return `: ${output}`;
  const beginning = keepStart(output, TOOL_OUTPUT_TRUNCATE_THRESHOLD);
  return ` returned content (${output.length} chars, truncated): ${beginning}...`;
}
