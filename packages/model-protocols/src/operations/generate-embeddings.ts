/*
 * Asks an OpenAI-style endpoint for the vectors of the given input and turns the reply into plain
 * number arrays. The retries run inside the metering, so a request that needs three tries still
 * leaves one ledger row, with the usage of the reply that came.
 */
import type { EmbeddingRequest, EmbeddingResponse, ResolvedModel } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { withEntryUsageMetering } from "../metering/meter-calls";
import { postJson } from "../transport/http-requests";
import { openAiRequest } from "../transport/key-request";
import { listField, readUsage, textField } from "../transport/read-reply";
import { withRetry } from "../transport/retry";

/** One vector per reply entry, in the reply's order. Callers check that every text got one. */
export function generateEmbeddings(
  model: ResolvedModel,
  request: EmbeddingRequest,
  context: CallContext = {},
): Promise<EmbeddingResponse> {
  return withEntryUsageMetering(model, context, () => requestEmbeddings(model, request, context), {
    usageOf: ({ usage }) => usage,
  });
}

async function requestEmbeddings(
  model: ResolvedModel,
  { input }: EmbeddingRequest,
  context: CallContext,
): Promise<EmbeddingResponse> {
  const body = { model: model.modelId, input };
  const reply = await withRetry(() => postJson({ ...openAiRequest(model, "/embeddings", context), body }), context);
  return {
    model: textField(reply, "model") ?? model.modelId,
    embeddings: (listField(reply, "data") ?? []).map(vectorOf),
    usage: readUsage(reply),
  };
}

function vectorOf(entry: unknown): number[] {
  const vector = listField(entry, "embedding") ?? [];
  // One value that is not a number empties the whole vector. The entry keeps its place, so later
  // vectors do not move up to the wrong text.
  return vector.every((value) => typeof value === "number") ? vector : [];
}
