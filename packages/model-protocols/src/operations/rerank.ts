/*
 * Scores documents against a query with one POST to the model's rerank endpoint and returns one
 * score for each document, in the order they were given. Metering wraps the whole operation, and
 * retry wraps only the request inside it. The reply is read leniently: a shape that is not
 * understood ends in zeros and a warning, not in an error.
 */
import type { RerankRequest, RerankResponse, ResolvedModel } from "@tessary/shared-contracts";
import type { CallContext } from "../call-context";
import { withEntryUsageMetering } from "../metering/meter-calls";
import { postJson } from "../transport/http-requests";
import { openAiRequest } from "../transport/key-request";
import { listField, numberField, readUsage, textField } from "../transport/read-reply";
import { withRetry } from "../transport/retry";

/** Scores every document against the query. A document that the provider leaves out scores 0. */
export function rerank(
  model: ResolvedModel,
  request: RerankRequest,
  context: CallContext = {},
): Promise<RerankResponse> {
  return withEntryUsageMetering(model, context, () => rerankViaHttp(model, request, context), {
    usageOf: ({ usage }) => usage,
  });
}

async function rerankViaHttp(
  model: ResolvedModel,
  { query, documents, top_n }: RerankRequest,
  context: CallContext,
): Promise<RerankResponse> {
  const body = { model: model.modelId, query, documents, top_n };
  const reply = await withRetry(() => postJson({ ...openAiRequest(model, "/rerank", context), body }), context);
  const entries = listField(reply, "results") ?? listField(reply, "data") ?? [];
  const scores = scoresByDocument(entries, documents.length);
  // An empty list stays silent; only entries that all came out as 0 suggest that their score field
  // was not recognised.
  if (entries.length > 0 && scores.every((score) => score === 0)) {
    console.warn("[model-protocols] rerank: all scores are 0 - likely a provider response-shape mismatch", {
      model: model.modelId,
      entries: entries.length,
    });
  }
  return { model: textField(reply, "model") ?? model.modelId, scores, usage: readUsage(reply) };
}

/** Entries come best first and name their document; those of some providers stand in the documents' order instead. */
function scoresByDocument(entries: readonly unknown[], documentCount: number): number[] {
  // The fill is needed for more than the value: without it the array has only holes, and the "in"
  // checks below would be false for every index.
  const scores = new Array<number>(documentCount).fill(0);
  for (const [position, entry] of entries.entries()) {
    const index = numberField(entry, "index");
    // With three documents, an index of 7, -1 or 1.5 is no key of the array, so the entry's own
    // position counts instead.
    const document = index !== undefined && index in scores ? index : position;
    if (document in scores) {
      scores[document] = numberField(entry, "relevance_score") ?? numberField(entry, "score") ?? 0;
    }
  }
  return scores;
}
