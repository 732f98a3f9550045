import type { ContextState, SessionMessage } from "@tessary/shared-contracts";

export function createDefaultContextState(): ContextState {
  return { compactionCount: 0, totalCompactedMessages: 0, tokenCalibrationRatio: 1 };
}

/** A ratio that got lost or damaged on disk counts as 1. */
export function calibrationRatioOf({ tokenCalibrationRatio }: ContextState): number {
  return Number.isFinite(tokenCalibrationRatio) ? tokenCalibrationRatio : 1;
}

/** The state after only `kept` of the messages are still told word by word, and `summary` tells what was said before. */
export function recordCompaction(
  state: ContextState,
  messages: readonly SessionMessage[],
  { summary, messages: kept }: { summary: string; messages: readonly SessionMessage[] },
): ContextState {
  const [firstKept] = kept;
  const lastCompacted = firstKept ? messages[messages.indexOf(firstKept) - 1] : messages.at(-1);
  return {
    ...state,
    compactedSummary: summary,
    compactedThrough: lastCompacted?.id ?? state.compactedThrough,
    compactionCount: state.compactionCount + 1,
    lastCompactionAt: Date.now(),
    totalCompactedMessages: state.totalCompactedMessages + messages.length - kept.length,
  };
}

/** What a model has to be told beside the summary. */
export function messagesBehindSummary(
  messages: readonly SessionMessage[],
  { compactedThrough }: Partial<ContextState> = {},
): readonly SessionMessage[] {
  if (compactedThrough === undefined) return messages;
  return messages.slice(messages.findLastIndex(({ id }) => id === compactedThrough) + 1);
}

/** A conversation that was cut off within its summarised part has no summary any more. */
export function stateAfterCut(
  state: ContextState | undefined,
  messages: readonly SessionMessage[],
): ContextState | undefined {
  if (!state?.compactedThrough || messages.some(({ id }) => id === state.compactedThrough)) return state;
  const { compactedSummary: _, compactedThrough: __, ...others } = state;
  return others;
}
