import { type ContextState, clampRedlinePercent, type SessionMessage } from "@tessary/shared-contracts";
import {
  calibrationRatioOf,
  createDefaultContextState,
  messagesBehindSummary,
  recordCompaction,
} from "../context/context-state";
import { hardCutForOverflow, withShorterAnswers } from "../context/hard-cut";
import { isReasoningRoundTripRequired, prepareContext } from "../context/prepare-context";
import { CONTEXT_SUMMARY_TASK_TYPE } from "../context/summary-compaction";
import { estimateMessagesTokens, estimateTokens, updateCalibrationRatio } from "../context/token-budget";
import type { CacheConfig, GenerateCall } from "../contracts/model-call";
import type { LoopOptions } from "../contracts/run-loop";
import { estimateToolTokens } from "../model-calls/request-payload";
import { logger } from "../runs/logger";

/** What a model call sends beside the system prompt and the tools. */
export interface FittedConversation {
  messages: SessionMessage[];
  cacheConfig: CacheConfig;
}

/** What the agent is told, and with what it may work. */
type Equipment = Pick<GenerateCall, "systemPrompt" | "tools">;

export type RunConversation = ReturnType<typeof createRunConversation>;

/** The conversation of one run, kept within the model's window. The session's own messages stay as they are. */
export function createRunConversation(options: LoopOptions) {
  const { abort, generate, pinnedContext, contextWindowTokens, redlinePercent, thinkingKind } = options;
  let earlier = [...messagesBehindSummary(options.messages, options.contextState)];
  let produced: SessionMessage[] = [];
  let state = options.contextState ?? createDefaultContextState();

  const changeState = (next: ContextState) => {
    state = next;
    options.onContextStateUpdate?.(next);
  };

  const compactTo = (kept: readonly SessionMessage[], next: ContextState, compactedCount: number) => {
    const earlierIds = new Set(earlier.map(({ id }) => id));
    earlier = kept.filter(({ id }) => earlierIds.has(id));
    produced = kept.filter(({ id }) => !earlierIds.has(id));
    changeState(next);
    options.onCompaction?.(compactedCount);
  };

  return {
    /** What the run has added, save what a compaction took away. */
    produced: () => produced,

    add(message: SessionMessage): void {
      produced.push(message);
    },

    /** Before every model call. */
    async fit({ systemPrompt, tools }: Equipment): Promise<FittedConversation> {
      const prepared = await prepareContext({
        systemPrompt,
        toolTokens: estimateToolTokens(tools),
        messages: [...earlier, ...produced],
        contextState: state,
        pinnedContext,
        contextWindowTokens,
        redlinePercent,
        thinkingKind,
        abort,
        generate: (messages, instructions, signal) =>
          generate({
            messages,
            systemPrompt: instructions,
            tools: [],
            abort: signal,
            taskType: CONTEXT_SUMMARY_TASK_TYPE,
          }),
      });
      const { messages, cacheConfig, compactedCount } = prepared;
      if (prepared.compactionOccurred) {
        compactTo(messages, prepared.contextState, compactedCount);
        logger.info({ compactedCount, retained: messages.length }, "in-loop compaction applied");
      }
      options.onContextUsage?.({
        usedTokens: Math.ceil(prepared.loadTokens * calibrationRatioOf(state)),
        windowTokens: contextWindowTokens ?? null,
        redlinePercent: clampRedlinePercent(redlinePercent),
      });
      return { messages, cacheConfig };
    },

    /** After the provider refused `sent` as too long. */
    cutForOverflow(refusal: unknown, sent: FittedConversation): FittedConversation {
      const cut = hardCutForOverflow({
        err: refusal,
        messages: sent.messages,
        existingSummary: state.compactedSummary,
        injectedWindowTokens: contextWindowTokens,
        reasoningRoundTripRequired: isReasoningRoundTripRequired(thinkingKind),
      });
      const { summary, compactedCount, windowTokens } = cut;
      const ratio = calibrationRatioOf(state);
      const messages = withShorterAnswers(
        cut.messages,
        (kept) => estimateMessagesTokens(kept) * ratio < windowTokens / 2,
      );
      compactTo(messages, recordCompaction(state, sent.messages, cut), compactedCount);
      logger.warn(
        { compactedCount, retained: messages.length, windowTokens },
        "runLoop: context overflow 400 → one deterministic hard-cut compaction, retrying generate once",
      );
      return { messages, cacheConfig: { ...sent.cacheConfig, compactedSummary: summary } };
    },

    /**
     * Brings later estimates closer to what the provider counted. The tools have to be in the estimate: in a young
     * conversation they are most of the request, and the factor would make a long one seem to outgrow every window.
     */
    calibrate({ systemPrompt, tools }: Equipment, sent: FittedConversation, promptTokens = 0): void {
      const { messages, cacheConfig } = sent;
      const estimate =
        estimateTokens(systemPrompt) +
        estimateToolTokens(tools) +
        estimateTokens(cacheConfig.pinnedContent) +
        estimateTokens(cacheConfig.compactedSummary) +
        estimateMessagesTokens(messages);
      const ratio = calibrationRatioOf(state);
      const tokenCalibrationRatio = updateCalibrationRatio(ratio, promptTokens, estimate);
      if (tokenCalibrationRatio !== ratio) changeState({ ...state, tokenCalibrationRatio });
    },
  };
}
