/*
 * Walks a chain of models, the requested one first, until one gives a text answer. An entry is
 * resolved, checked against the circuit breaker, given the pictures in a form it can take, and
 * then called; the outcome of the call goes back to the breaker. An entry that cannot serve
 * returns the reason, which feeds the trace and the announcement of the switch, whereas a thrown
 * error ends the whole chain.
 */
import { classifyGenerationFailure, FallbackChainExhaustedError } from "@tessary/model-protocols";
import type {
  FallbackTraceEntry,
  GenerateFallbackEntry,
  GenerationMessage,
  ModelFallback,
  ModelRef,
  ResolvedModel,
  TextGenerationResponse,
} from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { askWithPictures } from "./ask-with-pictures";
import type { TextCall, TextCallNeeds } from "./text-call";

/**
 * The outcome that lets the chain move on. It has no `text` field, which is how the loop tells it
 * from an answer.
 */
interface PassedOver {
  model: ModelRef;
  reason: string;
  /** Logged when the model was not even asked. */
  warning?: string;
  /**
   * Set only for an open circuit, in milliseconds.
   */
  cooldownLeftMs?: number;
}

/** Asks one model after another until one answers. The answer tells which it was, and why others were passed over. */
export async function runFallbackLoop(call: TextCall, needs: TextCallNeeds): Promise<TextGenerationResponse> {
  const { ref, request, fallbacks = [] } = call.payload;
  // The requested model brings the thinking setting of the request; each fallback carries its own.
  const chain: GenerateFallbackEntry[] = [{ ref, thinking: request.thinking }, ...fallbacks];
  const trace: FallbackTraceEntry[] = [];
  const cooldowns: number[] = [];
  for (const [index, entry] of chain.entries()) {
    const outcome = await tryEntry(entry, call, needs);
    if ("text" in outcome) return trace.length > 0 ? { ...outcome, fallbackTrace: trace } : outcome;

    const { model, reason, warning, cooldownLeftMs } = outcome;
    if (cooldownLeftMs !== undefined) cooldowns.push(cooldownLeftMs);
    const { keyId, modelId } = model;
    // Counted from one, so it is also the index of the next entry.
    const attempt = index + 1;
    trace.push({ keyId, modelId, reason });
    if (warning) needs.log.warn({ keyId, modelId, reason, attempt }, warning);
    const next = chain[attempt];
    if (next) announceSwitch({ from: { keyId, modelId }, to: next.ref, reason, attempt }, call, needs);
  }
  // The shortest wait tells when the first skipped model may be tried again: of 40,000 and 5,000
  // it is 5,000. Without a skipped model there is none.
  throw new FallbackChainExhaustedError(trace, cooldowns.length > 0 ? Math.min(...cooldowns) : undefined);
}

async function tryEntry(
  { ref, thinking }: GenerateFallbackEntry,
  { payload, context }: TextCall,
  needs: TextCallNeeds,
): Promise<TextGenerationResponse | PassedOver> {
  const { models, imageParts, breaker, noteUse } = needs;
  let model: ResolvedModel;
  try {
    model = await models.resolveModelToCall(ref);
  } catch (error) {
    const warning = "fallback chain: model resolution failed, advancing to next entry";
    return { model: ref, reason: `config: ${errorMessage(error)}`, warning };
  }

  // Has to follow the resolution, since the breaker tells models apart by their resolved settings,
  // key and address included.
  const verdict = breaker.verdictFor(model);
  if (verdict.state === "open") {
    const warning = "fallback chain: circuit open, skipping to next entry";
    const { cooldownLeftMs } = verdict;
    // Rounded up, so that a wait of 1 ms reads as 1s and not as 0s.
    return {
      model,
      reason: `circuit-open: cooldown ${Math.ceil(cooldownLeftMs / 1000)}s left`,
      warning,
      cooldownLeftMs,
    };
  }
  noteUse(model);

  // From the caller's own messages each time: one model may take a picture that another needs in words.
  const { request } = payload;
  const { signal, onDelta } = context;
  let messages: GenerationMessage[];
  try {
    messages = await imageParts.resolveImageParts(request.messages, model, signal);
  } catch (error) {
    // A cancelled call must not go on to the next model.
    if (signal?.aborted) throw error;
    const warning = "fallback chain: image re-resolution failed, advancing to next entry";
    return { model, reason: `image: ${errorMessage(error)}`, warning };
  }

  // Turns true with the first delta, from which moment this entry can no longer be replaced.
  let hasBegun = false;
  const deliver: typeof onDelta = (delta) => {
    hasBegun = true;
    onDelta?.(delta);
  };
  try {
    const attemptRequest = { ...request, model: ref.modelId, thinking };
    // Without a listener no delta is passed on, so `hasBegun` stays false and even a failure
    // midway can lead to the next model.
    const attemptContext = { ...context, onDelta: onDelta && deliver };
    const response = await askWithPictures(model, attemptRequest, messages, attemptContext, needs);
    breaker.recordSuccessFor(model);
    return { ...response, modelRef: { keyId: model.keyId, modelId: model.modelId } };
  } catch (error) {
    const { eligible, reason } = classifyGenerationFailure(error);
    // Another model's answer would not continue what the reader already holds.
    if (!eligible || hasBegun) throw error;
    // Failures rethrown above do not count against the model.
    breaker.recordFailureFor(model);
    return { model, reason };
  }
}

function announceSwitch(fallback: ModelFallback, { onFallback }: TextCall, { log }: TextCallNeeds): void {
  log.warn(fallback, "fallback chain: model failed, switching to next entry");
  try {
    onFallback?.(fallback);
  } catch (error) {
    const fields = { err: errorMessage(error), attempt: fallback.attempt };
    log.warn(fields, "fallback chain: onFallback consumer threw (isolated — generation continues)");
  }
}
