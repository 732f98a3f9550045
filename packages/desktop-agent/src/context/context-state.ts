import type { ContextState } from "@tessary/shared-contracts";

export function createDefaultContextState(): ContextState {
  return { compactionCount: 0, totalCompactedMessages: 0, tokenCalibrationRatio: 1 };
}

/** A ratio that got lost or damaged on disk counts as 1. */
export function calibrationRatioOf({ tokenCalibrationRatio }: ContextState): number {
  return Number.isFinite(tokenCalibrationRatio) ? tokenCalibrationRatio : 1;
}

/** The state after `compactedCount` messages gave way to `summary`. */
export function recordCompaction(
  state: ContextState,
  { summary, compactedCount }: { summary: string; compactedCount: number },
): ContextState {
  return {
    ...state,
    compactedSummary: summary,
    compactionCount: state.compactionCount + 1,
    lastCompactionAt: Date.now(),
    totalCompactedMessages: state.totalCompactedMessages + compactedCount,
  };
}
