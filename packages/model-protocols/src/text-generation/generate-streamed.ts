import type { ResolvedModel, TextGenerationRequest, TextGenerationResponse } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { type DeltaCallback, isDeltaCallbackError } from "../delta-callback";
import { markContextOverflowError } from "../failures/classify-failure";
import { abortErrorFromContext } from "../failures/error-causes";
import {
  ProtocolContextOverflowError,
  ProtocolTimeoutError,
  StreamInterruptedError,
} from "../failures/protocol-errors";
import { isMaxTokensCapRejection, isThinkingParamRejection } from "../request-limits/endpoint-refusals";
import { MAX_TOKENS_GUARDRAIL, resolveStreamingCap } from "../request-limits/output-cap";
import { signalWithTimeout } from "../request-limits/signal-with-timeout";
import { askedPauseMs, isRetryableProtocolError, retryPause } from "../transport/retry";
import { chatClientOf } from "./chat-clients";
import type { ChatCall } from "./chat-exchange";
import { type AfterStream, generateTextInternal } from "./generate-whole";
import { withDefaultTemperature } from "./request-fields";

/** How long work that nobody waits for may take, once its stream did not begin in time. */
export const BACKGROUND_FALLBACK_TOTAL_TIMEOUT_MS = 600_000;
export const STREAM_RETRY_BASE_DELAY_MS = 800;

/**
 * Streams an answer. What fails before the first piece is tried again, at last as a whole answer; once the caller holds
 * a piece, nothing is: a second answer would not continue the first.
 */
export async function generateTextStreamInner(
  model: ResolvedModel,
  askedRequest: TextGenerationRequest,
  context: CallContext,
  onDelta: DeltaCallback,
): Promise<TextGenerationResponse> {
  const request = withDefaultTemperature(model, askedRequest);
  const call: ChatCall = { model, request, cap: resolveStreamingCap(model, request), context };
  let hasBegun = false;
  const deliver: DeltaCallback = (delta) => {
    hasBegun = true;
    onDelta(delta);
  };
  try {
    return await streamWithResilience(call, deliver);
  } catch (error) {
    if (hasBegun || context.signal?.aborted || error instanceof ProtocolContextOverflowError) throw error;
    // Who wants to be left alone does not want a request of another kind either.
    if (askedPauseMs(error) !== undefined) throw error;
    if (error instanceof ProtocolTimeoutError) {
      if (context.lane !== "background") throw error;
      return generateWholeWithinLimit(call, error);
    }
    console.warn(
      "[model-protocols] streaming attempt failed before first delta; falling back to non-streaming generateText",
      errorMessage(error),
    );
    return generateTextInternal(model, request, context, afterStream(call));
  }
}

async function generateWholeWithinLimit(
  call: ChatCall,
  streamTimeout: ProtocolTimeoutError,
): Promise<TextGenerationResponse> {
  const { model, request, context } = call;
  console.warn("[model-protocols] first-event timeout on background lane → bounded non-streaming fallback (600s cap)");
  const signal = signalWithTimeout(context.signal, BACKGROUND_FALLBACK_TOTAL_TIMEOUT_MS);
  try {
    return await generateTextInternal(model, request, { ...context, signal }, afterStream(call));
  } catch (error) {
    throw context.signal?.aborted || error instanceof ProtocolContextOverflowError ? error : streamTimeout;
  }
}

function afterStream({ cap }: ChatCall): AfterStream {
  return { cap: cap && Math.min(cap, MAX_TOKENS_GUARDRAIL) };
}

/**
 * Attempts the stream until it runs or nothing is left to change: once more after a passing failure, then with another
 * cap, then without thinking. `call.cap` ends as the cap that the endpoint accepts.
 */
async function streamWithResilience(call: ChatCall, onDelta: DeltaCallback): Promise<TextGenerationResponse> {
  const { context, model } = call;
  const client = chatClientOf(model);
  let { request } = call;
  let isOwnCap = !request.maxTokens;
  for (let isFirst = true; ; isFirst = false) {
    try {
      return await client.stream({ ...call, request }, onDelta);
    } catch (thrown) {
      if (thrown instanceof StreamInterruptedError || isDeltaCallbackError(thrown) || context.signal?.aborted) {
        throw thrown;
      }
      const error = markContextOverflowError(thrown);
      if (error instanceof ProtocolContextOverflowError) throw error;
      if (isFirst && isRetryableProtocolError(error)) {
        await retryPause(error, STREAM_RETRY_BASE_DELAY_MS, context.signal);
        if (context.signal?.aborted) throw abortErrorFromContext(context);
      } else if (isOwnCap && call.cap !== undefined && isMaxTokensCapRejection(error)) {
        isOwnCap = false;
        call.cap = client.capAfterRefusal(error, call.cap);
        warnOfOtherCap(call);
      } else if (request.thinking && isThinkingParamRejection(error)) {
        request = { ...request, thinking: undefined };
        console.warn(
          "[model-protocols] endpoint rejected thinking parameters (4xx mentioning thinking/reasoning); " +
            "retrying stream once without them",
        );
      } else throw error;
    }
  }
}

function warnOfOtherCap({ cap }: ChatCall): void {
  console.warn(
    cap === undefined
      ? "[model-protocols] max_tokens guardrail rejected by endpoint; retrying stream once without cap"
      : "[model-protocols] max_tokens guardrail rejected by Anthropic-compatible endpoint; " +
          `retrying stream once with ${cap}`,
  );
}
