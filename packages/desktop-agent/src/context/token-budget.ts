import { DEFAULT_REDLINE_PERCENT, estimateTextTokens, type SessionMessage } from "@tessary/shared-contracts";

/** The window when nobody knows the model's own. All figures are estimated tokens unless they say otherwise. */
export const CONTEXT_WINDOW = 1_000_000;
/** The share of the window that a compaction aims at. */
export const COMPACTION_TARGET_RATIO = 0.5;
export const COMPACTION_TARGET_TOKENS = CONTEXT_WINDOW * COMPACTION_TARGET_RATIO;
/** Stays free for the answer. */
export const CONTEXT_REPLY_RESERVE_TOKENS = 32_768;
export const IMAGE_TOKEN_BUDGET = 2_500;

/** What a message, a tool call or a tool result costs beside its text. */
const MESSAGE_FRAME_TOKENS = 4;
const TOOL_FRAME_TOKENS = 10;
/** How much one observation moves the calibration. */
const CALIBRATION_WEIGHT = 0.2;

export const estimateTokens = estimateTextTokens;

export function estimateMessagesTokens(messages: readonly SessionMessage[]): number {
  let tokens = 0;
  for (const { content, reasoning, toolCalls = [], toolResults = [], images = [] } of messages) {
    // A tool's message has its answer as content once more; only the answer is sent.
    tokens += MESSAGE_FRAME_TOKENS + estimateTokens(toolResults.length > 0 ? "" : content) + estimateTokens(reasoning);
    tokens += images.length * IMAGE_TOKEN_BUDGET;
    for (const call of toolCalls) {
      tokens += TOOL_FRAME_TOKENS + estimateTokens(call.arguments) + estimateTokens(call.name);
    }
    for (const { output } of toolResults) tokens += TOOL_FRAME_TOKENS + estimateTokens(output);
  }
  return tokens;
}

export function resolveContextWindowTokens(value: number | undefined): number {
  return value !== undefined && Number.isFinite(value) && value > 0 ? value : CONTEXT_WINDOW;
}

/** Whether the conversation has reached the author's red line. */
export function shouldTriggerCompaction(
  systemTokens: number,
  messagesTokens: number,
  calibrationRatio = 1,
  contextWindowTokens = CONTEXT_WINDOW,
  redlinePercent = DEFAULT_REDLINE_PERCENT,
): boolean {
  return (systemTokens + messagesTokens) * calibrationRatio >= (contextWindowTokens * redlinePercent) / 100;
}

/** Whether the request would leave too little room for the answer. */
export function isProjectionOverflow(
  totalTokens: number,
  calibrationRatio = 1,
  contextWindowTokens = CONTEXT_WINDOW,
): boolean {
  return totalTokens * calibrationRatio + CONTEXT_REPLY_RESERVE_TOKENS > contextWindowTokens;
}

/** Brings the estimates closer to what the provider counted. A count that was not reported changes nothing. */
export function updateCalibrationRatio(currentRatio: number, actualTokens: number, estimatedTokens: number): number {
  if (actualTokens <= 0 || estimatedTokens <= 0) return currentRatio;
  return currentRatio * (1 - CALIBRATION_WEIGHT) + (actualTokens / estimatedTokens) * CALIBRATION_WEIGHT;
}
