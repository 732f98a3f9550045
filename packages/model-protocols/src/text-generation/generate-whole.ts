/*
 * Sends one chat request in one piece through the client that fits the model. The cap is settled
 * first, then a shared `send` lays each change over the same model, request, cap and context. Only
 * a failure of the first `send` is examined for a refused cap or refused thinking parameters, so
 * whatever the second one throws goes straight to the caller.
 */
import type { ResolvedModel, TextGenerationRequest, TextGenerationResponse } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { markContextOverflowError } from "../failures/classify-failure";
import { abortErrorFromContext } from "../failures/error-causes";
import { ProtocolContextOverflowError, ProtocolHttpError } from "../failures/protocol-errors";
import { isMaxTokensCapRejection, isThinkingParamRejection } from "../request-limits/endpoint-refusals";
import { applyThinkingMinTotalTokens, clampToModelCeiling, MAX_TOKENS_GUARDRAIL } from "../request-limits/output-cap";
import { withRetry } from "../transport/retry";
import { chatClientOf } from "./chat-clients";
import type { ChatRequest } from "./chat-exchange";
import { withDefaultTemperature } from "./request-fields";

/** The last resort of a stream that failed: one request, with the cap that the stream ended with. */
export interface AfterStream {
  /**
   * Undefined passes through `wholeAnswerCap` unchanged, and the request then goes out without a
   * cap.
   */
  cap: number | undefined;
}

/** Fetches an answer in one piece. An endpoint that refuses our own cap or the thinking parameters is asked again. */
export async function generateTextInternal(
  model: ResolvedModel,
  askedRequest: TextGenerationRequest,
  context: CallContext,
  afterStream?: AfterStream,
): Promise<TextGenerationResponse> {
  const client = chatClientOf(model);
  const request = withDefaultTemperature(model, askedRequest);
  const cap = wholeAnswerCap(model, request, afterStream);

  const send = async (change: Partial<ChatRequest>) => {
    const generate = () => client.generate({ model, request, cap, context, ...change });
    try {
      // After a failed stream this is a single request, without the retries of `withRetry`.
      return await (afterStream ? generate() : withRetry(generate, context));
    } catch (error) {
      // Once the signal has fired, the abort is reported in place of whatever error the request
      // ended with.
      throw context.signal?.aborted ? abortErrorFromContext(context) : markContextOverflowError(error);
    }
  };

  try {
    return await send({});
  } catch (error) {
    // A context overflow leaves here first, before its wording could be taken for one of the two
    // refusals below.
    if (!(error instanceof ProtocolHttpError) || error instanceof ProtocolContextOverflowError) throw error;
    const { status } = error;
    const { protocol } = model;
    // A limit that the caller set, or that a stream ended with, is not ours to lower.
    const isOwnCap = cap !== undefined && !afterStream && !request.maxTokens;
    if (isOwnCap && isMaxTokensCapRejection(error)) {
      console.warn(
        "[model-protocols] max_tokens guardrail rejected by endpoint (4xx mentioning max_tokens); " +
          "retrying once with reduced cap",
        { protocol, status },
      );
      return send({ cap: client.capAfterRefusal(error, cap) });
    }
    if (request.thinking && isThinkingParamRejection(error)) {
      console.warn(
        "[model-protocols] endpoint rejected thinking parameters (4xx mentioning thinking/reasoning); " +
          "retrying once without them",
        { protocol, status },
      );
      // The cap stays as it was worked out with thinking on; only the parameters go.
      return send({ request: { ...request, thinking: undefined } });
    }
    throw error;
  }
}

function wholeAnswerCap(
  model: ResolvedModel,
  request: TextGenerationRequest,
  afterStream: AfterStream | undefined,
): number | undefined {
  const cap = afterStream ? afterStream.cap : clampToModelCeiling(model, request.maxTokens ?? MAX_TOKENS_GUARDRAIL);
  return cap && applyThinkingMinTotalTokens(model, request, cap);
}
