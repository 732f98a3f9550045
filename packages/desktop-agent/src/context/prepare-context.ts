/*
 * Measures a request against the model's window and returns the messages, summary and state to go
 * on with. The load is the system prompt, tools, pinned text, summary and messages together,
 * scaled by the calibration ratio. It is tested twice: against the red line, which asks for a
 * summary, and against the window less the reply reserve, which is the harder limit. Only the
 * second can lead on to a hard cut, then to shortened tool answers and at last to a
 * ContextWindowOverflowError. Summary and pinned text travel in cacheConfig, not among the
 * messages.
 */
import {
  type ContextState,
  clampRedlinePercent,
  errorMessage,
  isAbortError,
  type PinnedContextItem,
  type SessionMessage,
  THINKING_PROFILES,
  type ThinkingKind,
} from "@tessary/shared-contracts";
import type { CacheConfig, Summarizer } from "../contracts/model-call";
import { logger } from "../runs/logger";
import { calibrationRatioOf, recordCompaction } from "./context-state";
import { compactConversationHardCut, withShorterAnswers } from "./hard-cut";
import { ContextWindowOverflowError } from "./overflow-errors";
import { renderPinnedContext } from "./pinned-context";
import { COMPACTION_PRESERVE_RECENT, compactWithSummarization, type SummaryCompaction } from "./summary-compaction";
import {
  COMPACTION_TARGET_RATIO,
  estimateMessagesTokens,
  estimateTokens,
  isProjectionOverflow,
  resolveContextWindowTokens,
  shouldTriggerCompaction,
} from "./token-budget";

export interface PrepareContextInput {
  /** The whole of it, tool descriptions included. */
  systemPrompt: string;
  /** What the definitions of the tools take beside it. */
  toolTokens?: number;
  messages: readonly SessionMessage[];
  contextState: ContextState;
  pinnedContext?: readonly PinnedContextItem[];
  generate: Summarizer;
  abort: AbortSignal;
  /**
   * Undefined, zero, negative or infinite values give the default window.
   */
  contextWindowTokens?: number;
  redlinePercent?: number;
  thinkingKind?: ThinkingKind;
}

export interface PreparedContext {
  /** To be sent: all messages, or the same records from where the compaction left off. */
  messages: SessionMessage[];
  /**
   * The very object passed in when nothing was compacted, otherwise a new one to be kept for the
   * next call.
   */
  contextState: ContextState;
  compactionOccurred: boolean;
  /**
   * Counts summarised and cut messages alike.
   */
  compactedCount: number;
  /** The estimate of the request, not calibrated. */
  loadTokens: number;
  cacheConfig: CacheConfig;
}

/** Whether the model has to get its recent reasoning back with every request. */
export function isReasoningRoundTripRequired(thinkingKind: ThinkingKind | undefined): boolean {
  return thinkingKind !== undefined && THINKING_PROFILES[thinkingKind]?.reasoningRoundTrip === "required";
}

/** Makes the conversation fit into the model's window before each call, by a summary and, where that fails, by a cut. */
export async function prepareContext(input: PrepareContextInput): Promise<PreparedContext> {
  const { messages, contextState, toolTokens = 0 } = input;
  const windowTokens = resolveContextWindowTokens(input.contextWindowTokens);
  const redlinePercent = clampRedlinePercent(input.redlinePercent);
  const ratio = calibrationRatioOf(contextState);
  const pinnedContent = renderPinnedContext(input.pinnedContext ?? []);
  // What no compaction can shrink. It is measured once and taken off the target below.
  const fixedTokens = estimateTokens(input.systemPrompt) + toolTokens + estimateTokens(pinnedContent);

  const loadOf = (summary: string | undefined, kept: readonly SessionMessage[]) =>
    fixedTokens + estimateTokens(summary) + estimateMessagesTokens(kept);
  // Whether a compaction occurred is read from the identity of the state, so a changed state has
  // to be a new object and an unchanged one has to be passed through.
  const prepared = (kept: readonly SessionMessage[], state: ContextState): PreparedContext => ({
    messages: [...kept],
    contextState: state,
    compactionOccurred: state !== contextState,
    compactedCount: messages.length - kept.length,
    loadTokens: loadOf(state.compactedSummary, kept),
    cacheConfig: { pinnedContent: pinnedContent || undefined, compactedSummary: state.compactedSummary },
  });

  const totalTokens = loadOf(contextState.compactedSummary, messages);
  // The system share is given as 0 because the total already includes it.
  const redlineHit = shouldTriggerCompaction(0, totalTokens, ratio, windowTokens, redlinePercent);
  const projectedOverflow = isProjectionOverflow(totalTokens, ratio, windowTokens);
  // Both tests are needed: with a window of 90,000 and a red line of 95%, a load of 60,000 is
  // under the line at 85,500, but with the reserve of 32,768 it comes to 92,768 and does not fit.
  if (!redlineHit && !projectedOverflow) return prepared(messages, contextState);

  logger.info(
    { totalTokens, messageCount: messages.length, ratio, windowTokens, redlinePercent, redlineHit, projectedOverflow },
    "context budget exceeded, triggering compaction",
  );
  // The earlier summary does not count: the new one replaces it.
  const targetTokens = Math.max(0, Math.floor(windowTokens * COMPACTION_TARGET_RATIO) - fixedTokens);
  const compaction = await summarizeOlder(input, targetTokens);
  // With nothing old enough to summarise, passing the red line alone is no reason to change
  // anything. If the window itself is exceeded, the code goes on to the cut, even with no message
  // summarised.
  if (!compaction || (compaction.compactedCount === 0 && !projectedOverflow)) return prepared(messages, contextState);

  let { summary, retainedMessages: kept } = compaction;
  // Past the red line alone, any result is accepted without measuring. The closure reads the
  // current summary, so after the cut it measures with the one that the cut returned.
  const fits = (messages: readonly SessionMessage[]) =>
    !projectedOverflow || !isProjectionOverflow(loadOf(summary, messages), ratio, windowTokens);
  if (!fits(kept)) {
    const reasoningRoundTripRequired = isReasoningRoundTripRequired(input.thinkingKind);
    const cut = compactConversationHardCut({
      messages: kept,
      existingSummary: summary,
      contextWindowTokens: windowTokens,
      reasoningRoundTripRequired,
    });
    ({ summary, messages: kept } = cut);
    const entry = { compactedCount: messages.length - kept.length, retained: kept.length };
    logger.warn(entry, "post-compaction still over window, hard-cut applied (compactConversation tail-preserving)");
    // Comes after the cut because it loses content from messages that are meant to stay; it is
    // given the same test to know when there is enough room.
    kept = withShorterAnswers(kept, fits);
    if (!fits(kept)) {
      // Calibrated, unlike loadTokens, so that the figure in the message is the one that was
      // compared with the window.
      const estimatedTokens = Math.ceil(loadOf(summary, kept) * ratio);
      throw new ContextWindowOverflowError({ estimatedTokens, windowTokens, redlinePercent });
    }
  }

  // Counted from the original messages, so that it covers the summary and the cut together.
  const compactedCount = messages.length - kept.length;
  const { estimatedSavedTokens } = compaction;
  logger.info({ estimatedSavedTokens, compactedCount, retained: kept.length }, "compaction complete");
  return prepared(kept, recordCompaction(contextState, messages, { summary, messages: kept }));
}

/** Undefined when the compaction failed as a whole: the request then goes out as it is. */
async function summarizeOlder(
  input: PrepareContextInput,
  targetTokens: number,
): Promise<SummaryCompaction | undefined> {
  const { messages, contextState, generate, abort } = input;
  try {
    return await compactWithSummarization(messages, {
      targetTokens,
      preserveRecent: COMPACTION_PRESERVE_RECENT,
      existingSummary: contextState.compactedSummary,
      generate,
      abort,
    });
  } catch (error) {
    // An abort has to end the run; treated as a failure, it would let the request go out after
    // all.
    if (isAbortError(error)) throw error;
    logger.error({ err: errorMessage(error) }, "compaction failed, proceeding with full context");
    return undefined;
  }
}
