import {
  cooldownLeftOf,
  type DeltaCallback,
  FallbackChainExhaustedError,
  isRetryableProtocolError,
  retryPause,
} from "@tessary/model-protocols";
import type { ChainModelDependencies, ChapterChain } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { assignmentCallOptions, assignmentContextWindowTokens, resolveTaskModel } from "../model-calls/task-slots";
import { throwIfAborted } from "../runs/abort";
import type { RuntimeParts } from "../runtime/runtime-parts";

export const ABORTED_REASON = "已中断（abort）";

export function requireChapterChain({ chapterChain }: RuntimeParts): ChapterChain {
  if (!chapterChain) throw new Error("chapter chain not installed");
  return chapterChain;
}

/** An overload is mostly over by the first, a router that starts anew by the second. */
const TRY_AGAIN_AFTER_MS = [20_000, 60_000];

/**
 * The author's conversation goes ahead of such calls. A fault that passes must not cost a chapter that is written and
 * paid for: what fails before its first piece is asked again, and a model that is left alone is waited for. Once that was
 * of no use, the calls that follow fail at once until one succeeds: a wrong key stays wrong.
 */
export function onBackgroundLane(generate: GenerateFunction, sessionId: string): GenerateFunction {
  let pauses = [...TRY_AGAIN_AFTER_MS];
  let isHopeless = false;
  return async ({ onDelta, ...call }) => {
    let hasBegun = false;
    const deliver: DeltaCallback = (delta) => {
      hasBegun = true;
      onDelta?.(delta);
    };
    const ask = () => generate({ ...call, lane: "background", sessionId, ...(onDelta && { onDelta: deliver }) });
    for (;;) {
      try {
        const answer = await ask();
        pauses = [...TRY_AGAIN_AFTER_MS];
        isHopeless = false;
        return answer;
      } catch (error) {
        const cooldownLeftMs = cooldownLeftOf(error);
        const pauseMs = cooldownLeftMs ?? pauses.shift();
        if (cooldownLeftMs === undefined) isHopeless = pauseMs === undefined || !isPassingFailure(error);
        if (hasBegun || call.abort.aborted || isHopeless || pauseMs === undefined) throw error;
        await retryPause(error, pauseMs, call.abort);
        throwIfAborted(call.abort);
      }
    }
  };
}

function isPassingFailure(error: unknown): boolean {
  return isRetryableProtocolError(error) || error instanceof FallbackChainExhaustedError;
}

/** How chapters are read back into the story's ledgers: with the model that the author gave to this work. */
export function extractionModel(generate: GenerateFunction, signal: AbortSignal): ChainModelDependencies {
  const assignment = resolveTaskModel("extraction");
  const contextWindowTokens = assignmentContextWindowTokens(assignment);
  return { generate, ...assignmentCallOptions(assignment), contextWindowTokens, taskType: "extraction", signal };
}
