/*
 * Holds the messages of one agent loop and keeps them within the model's context window. A request
 * consists of the fixed prefix, the summary pair if there is one, and the segment; only the
 * segment gives up messages, which the summary then covers. In each round the loop calls `fit`,
 * sends `messages()`, passes the provider's count to `calibrate` and only then adds the reply. If
 * the provider refuses the length all the same, `cutForOverflow` shortens the segment for one more
 * try. The calibration ratio corrects the estimates and may outlive the loop, as its object can
 * come from the caller.
 */
import { clampRedlinePercent, givenFields, type SessionMessage } from "@tessary/shared-contracts";
import { compactConversationHardCut, hardCutForOverflow } from "../../context/hard-cut";
import { ContextWindowOverflowError } from "../../context/overflow-errors";
import { isReasoningRoundTripRequired } from "../../context/prepare-context";
import { CONTEXT_SUMMARY_TASK_TYPE, compactWithSummarization } from "../../context/summary-compaction";
import { SUMMARY_PAIR_ACK, summaryPairText } from "../../context/summary-pair";
import {
  COMPACTION_TARGET_RATIO,
  estimateMessagesTokens,
  estimateTokens,
  isProjectionOverflow,
  resolveContextWindowTokens,
  shouldTriggerCompaction,
  updateCalibrationRatio,
} from "../../context/token-budget";
import type { GenerateFunction, GenerateOptions } from "../../contracts/model-call";
import { assignmentThinkingKind } from "../../model-calls/task-slots";
import { logger } from "../../runs/logger";
import { promptMessage } from "../ask-for-json";

export interface LoopConversationSetting extends Pick<GenerateOptions, "modelRef" | "thinking"> {
  generate: GenerateFunction;
  signal: AbortSignal;
  systemPrompt: string;
  /** Opens every request and is never summarised. */
  stablePrefix: readonly SessionMessage[];
  /** Of earlier loops. */
  priorMessages: readonly SessionMessage[];
  contextWindowTokens?: number;
  redlinePercent?: number;
  /** What the tools cost in each request. */
  toolTokens?: number;
  /** By how much a text takes more tokens than estimated: Chinese more than twice as many. Loops of one node share it. */
  calibration?: { ratio: number };
}

export type LoopConversation = ReturnType<typeof createLoopConversation>;

/** The conversation of one loop. When it grows too long for the model, a summary takes the place of its older part. */
export function createLoopConversation(setting: LoopConversationSetting) {
  const { generate, signal, systemPrompt, stablePrefix, priorMessages, modelRef, thinking } = setting;
  // Without a shared calibration the loop starts at 1, which takes the estimates as they are, and
  // what it learns ends with it.
  const { toolTokens = 0, calibration = { ratio: 1 } } = setting;
  const windowTokens = resolveContextWindowTokens(setting.contextWindowTokens);
  const redlinePercent = clampRedlinePercent(setting.redlinePercent);
  const reasoningRoundTripRequired = isReasoningRoundTripRequired(assignmentThinkingKind(modelRef));
  // Counted once, since neither the prompt, the prefix nor the tools change during the loop.
  const prefixTokens = estimateTokens(systemPrompt) + estimateMessagesTokens(stablePrefix) + toolTokens;
  // Tells apart what the caller handed in from what the loop adds, as both lie in the same
  // segment.
  const priorIds = new Set(priorMessages.map(({ id }) => id));

  let summary: string | undefined;
  let summaryPair: SessionMessage[] = [];
  /** What may be summarised. */
  let segment = [...priorMessages];

  // The three change together: `summary` feeds the next compaction, while the pair is what the
  // model reads. The new summary replaces the old one, which is why each compaction is given the
  // existing summary to carry on.
  const replaceOlder = (newSummary: string, kept: SessionMessage[]) => {
    summary = newSummary;
    summaryPair = buildSummaryPair(newSummary);
    segment = kept;
  };

  // Only reads the segment; the caller decides whether to take over the outcome. The request goes
  // straight to `generate`, without tools and under its own task type, so it neither calibrates
  // the ratio nor enters the conversation.
  const summarize = (targetTokens: number) =>
    compactWithSummarization(segment, {
      targetTokens,
      existingSummary: summary,
      abort: signal,
      generate: (messages, instructions, abort) =>
        generate({
          messages,
          systemPrompt: instructions,
          tools: [],
          abort,
          taskType: CONTEXT_SUMMARY_TASK_TYPE,
          ...givenFields({ modelRef, thinking }),
        }),
    });

  return {
    // A new array at each call, so that a later `add` does not lengthen the list of a request
    // already sent.
    messages: (): SessionMessage[] => [...stablePrefix, ...summaryPair, ...segment],

    /** What this loop has added, save what a summary took away. */
    produced: (): SessionMessage[] => [...summaryPair, ...segment.filter(({ id }) => !priorIds.has(id))],

    add(message: SessionMessage): void {
      segment.push(message);
    },

    /** With what the provider has counted for the last request. */
    calibrate(promptTokens = 0): void {
      // Must run before the reply is added, because the provider's count covers only what was
      // sent. The estimate is the plain one, without the ratio that is to be derived from it.
      const estimate = prefixTokens + estimateMessagesTokens([...summaryPair, ...segment]);
      calibration.ratio = updateCalibrationRatio(calibration.ratio, promptTokens, estimate);
    },

    /** Before every model call. */
    async fit(): Promise<void> {
      const { ratio } = calibration;
      const overheadTokens = prefixTokens + estimateMessagesTokens(summaryPair);
      const segmentTokens = estimateMessagesTokens(segment);
      // Two grades of urgency: at the redline a summary is worth trying, but the request may go
      // out without one. A projected overflow has to be resolved or the loop fails.
      const redlineHit = shouldTriggerCompaction(overheadTokens, segmentTokens, ratio, windowTokens, redlinePercent);
      const projectedOverflow = isProjectionOverflow(overheadTokens + segmentTokens, ratio, windowTokens);
      if (!redlineHit && !projectedOverflow) return;

      const messageCount = segment.length;
      logger.info(
        {
          overheadTokens,
          segmentTokens,
          ratio,
          messageCount,
          windowTokens,
          redlinePercent,
          redlineHit,
          projectedOverflow,
        },
        "makeAgentLoop pre-gate: context budget exceeded, compacting conversation segment",
      );
      // Counts a pair even when there is none yet, since the compaction will add one. The length
      // of the present summary serves as the estimate for the next.
      const fixedTokens = prefixTokens + estimateSummaryPairTokens(summary);
      // When the fixed part alone exceeds the share aimed at, the target becomes 0 instead of
      // negative.
      const target = Math.max(0, Math.floor(windowTokens * COMPACTION_TARGET_RATIO) - fixedTokens);
      const compaction = await summarize(target);
      // Nothing was summarised but the request still fits: the conversation stays as it is.
      if (compaction.compactedCount === 0 && !projectedOverflow) return;

      let { summary: text, retainedMessages: kept } = compaction;
      // Reads `text` and `kept` anew at each call, so that the second check below measures the
      // outcome of the hard cut.
      const totalTokens = () => prefixTokens + estimateTokens(text) + estimateMessagesTokens(kept);
      // False whenever only the redline was hit, so that a hard cut is kept for real overflows.
      const overflows = () => projectedOverflow && isProjectionOverflow(totalTokens(), ratio, windowTokens);
      if (overflows()) {
        ({ summary: text, messages: kept } = compactConversationHardCut({
          messages: kept,
          existingSummary: text,
          contextWindowTokens: windowTokens,
          reasoningRoundTripRequired,
        }));
        logger.warn(
          { messageCount, retained: kept.length, windowTokens },
          "makeAgentLoop pre-gate: post-compaction still over window, hard-cut applied",
        );
        // Even the cut did not help, so the prefix or the newest messages are too large. Throwing
        // here leaves summary and segment untouched and spares a request that is expected to fail.
        if (overflows()) {
          const estimatedTokens = Math.ceil(totalTokens() * ratio);
          throw new ContextWindowOverflowError({ estimatedTokens, windowTokens, redlinePercent });
        }
      }
      replaceOlder(text, kept);
    },

    /** After the provider refused the conversation as too long. */
    cutForOverflow(refusal: unknown, round: number): void {
      // Works without a model call and without a check of its own: if the shortened conversation
      // is refused again, the loop lets that error through. The log names the window that the cut
      // went by, next to the number of messages kept.
      const cut = hardCutForOverflow({
        err: refusal,
        messages: segment,
        existingSummary: summary,
        injectedWindowTokens: windowTokens,
        reasoningRoundTripRequired,
      });
      replaceOlder(cut.summary, cut.messages);
      logger.warn(
        { round, compactedCount: cut.compactedCount, retained: cut.messages.length, windowTokens: cut.windowTokens },
        "makeAgentLoop: context overflow 400 → one deterministic hard-cut, retrying generate once",
      );
    },
  };
}

export function buildSummaryPair(summary: string): SessionMessage[] {
  // The summary speaks as the user and the acknowledgement as the assistant; `role` has to follow
  // the spread to override the one from `promptMessage`.
  return [promptMessage(summaryPairText(summary)), { ...promptMessage(SUMMARY_PAIR_ACK), role: "assistant" }];
}

/**
 * Reckons from the texts alone, without building messages. With no summary yet, the empty default
 * still counts the frame around it and the acknowledgement.
 */
export function estimateSummaryPairTokens(summary = ""): number {
  return estimateTokens(summaryPairText(summary)) + estimateTokens(SUMMARY_PAIR_ACK) + 8;
}
