/*
 * Takes requests for text, images, embeddings and reranking, resolves the model that a reference
 * names, and calls it through the protocol library. Text goes one of two ways: through the
 * fallback loop when the payload lists fallbacks, otherwise to a single model guarded by the
 * circuit breaker. Both ways share one set of needs, which includes the pictures that models have
 * refused and lives as long as the gateway. The other three kinds are called directly, without
 * breaker or fallbacks.
 */
import { randomUUID } from "node:crypto";
import {
  CircuitOpenError,
  classifyGenerationFailure,
  type DeltaCallback,
  generateEmbeddings,
  generateImage,
  rerank,
} from "@tessary/model-protocols";
import type {
  GenerateEmbeddingPayload,
  GenerateImagePayload,
  RerankPayload,
  TextGenerationResponse,
} from "@tessary/shared-contracts";
import { askWithPictures } from "./ask-with-pictures";
import { runFallbackLoop } from "./fallback-chain";
import type { ConversationPayload, FallbackListener, TextCall, TextCallNeeds } from "./text-call";

export type ModelGateway = ReturnType<typeof createModelGateway>;

/** The one way in which the main process has models write text. */
export function createModelGateway(services: Omit<TextCallNeeds, "noteUse" | "refusedPictures">) {
  const { models } = services;
  let wasCliUsed = false;
  const needs: TextCallNeeds = {
    ...services,
    refusedPictures: new Set(),
    noteUse({ protocol }) {
      // Once true it stays true, whichever models are called later.
      wasCliUsed ||= protocol === "antigravity-cli";
    },
  };

  // An empty list of fallbacks counts as none, and the answer then carries no `modelRef`.
  const generate = (call: TextCall) =>
    call.payload.fallbacks?.length ? runFallbackLoop(call, needs) : generateWithOneModel(call, needs);

  return {
    // The id is drawn once for the whole call, so the records of several models in a chain can be
    // matched.
    handleGenerateText: (payload: ConversationPayload, signal?: AbortSignal, onFallback?: FallbackListener) =>
      generate({ payload, onFallback, context: { callId: randomUUID(), signal } }),

    /** The answer comes in pieces while the model writes, and whole at the end. */
    handleGenerateTextStream: (
      payload: ConversationPayload,
      signal: AbortSignal | undefined,
      onDelta: DeltaCallback,
      onFallback?: FallbackListener,
    ) => generate({ payload, onFallback, context: { callId: randomUUID(), signal, onDelta } }),

    handleGenerateImage: async ({ ref, request }: GenerateImagePayload, signal?: AbortSignal) =>
      generateImage(await models.resolveModelToCall(ref), request, { signal, taskType: "image-gen" }),

    handleGenerateEmbedding: async ({ ref, request }: GenerateEmbeddingPayload) =>
      generateEmbeddings(await models.resolveModelToCall(ref), request, { taskType: "renderer-embed" }),

    handleRerank: async ({ ref, request }: RerankPayload) =>
      rerank(await models.resolveModelToCall(ref), request, { taskType: "renderer-rerank" }),

    /** The agent's child processes need a moment to end before the application does. */
    wasAntigravityCliUsed: () => wasCliUsed,
  };
}

async function generateWithOneModel(
  { payload, context }: TextCall,
  needs: TextCallNeeds,
): Promise<TextGenerationResponse> {
  const { models, imageParts, breaker, noteUse } = needs;
  const { ref, request } = payload;
  const model = await models.resolveModelToCall(ref);
  noteUse(model);
  const messages = await imageParts.resolveImageParts(request.messages, model, context.signal);
  // Asked after the pictures are ready, so failures that other calls recorded in the meantime
  // count too. Errors up to this point lie outside the `try` and are not held against the model.
  const verdict = breaker.verdictFor(model);
  if (verdict.state === "open") throw new CircuitOpenError(model.keyId, model.modelId, verdict.cooldownLeftMs);
  try {
    const response = await askWithPictures(model, request, messages, context, needs);
    breaker.recordSuccessFor(model);
    return response;
  } catch (error) {
    // A fault of the request, such as a 400, would fail elsewhere too and says nothing about this
    // model's health. The error is passed on either way.
    if (classifyGenerationFailure(error).eligible) breaker.recordFailureFor(model);
    throw error;
  }
}
