import {
  BACKGROUND_FALLBACK_TOTAL_TIMEOUT_MS,
  type CallContext,
  type DeltaCallback,
  generateText,
  generateTextStream,
  ProtocolTimeoutError,
  signalWithTimeout,
} from "@tessary/model-protocols";
import {
  type GenerationLane,
  generationLaneSchema,
  type ResolvedModel,
  type TextGenerationRequest,
  type TextGenerationResponse,
} from "@tessary/shared-contracts";

/** What one gateway call passes on to each of its attempts. */
export interface AttemptContext {
  callId: string;
  signal?: AbortSignal;
  /** Without it, the answer is wanted in one piece. */
  onDelta?: DeltaCallback;
}

/** Asks one model once. A key that cannot stream answers whole, and the caller gets no pieces. */
export function runAttempt(
  model: ResolvedModel,
  request: TextGenerationRequest,
  { callId, signal, onDelta }: AttemptContext,
): Promise<TextGenerationResponse> {
  const context: CallContext = { callId, signal, lane: normalizeRequestLane(request.lane) };
  if (onDelta && !model.streamingDisabled) return generateTextStream(model, request, context, onDelta);
  // The command-line agent has time limits of its own.
  const isBounded = context.lane === "background" && model.protocol !== "antigravity-cli";
  return isBounded ? generateWithinCeiling(model, request, context) : generateText(model, request, context);
}

/** Nobody watches background work, so a provider that never answers must not hold it forever. */
async function generateWithinCeiling(model: ResolvedModel, request: TextGenerationRequest, context: CallContext) {
  const ceiling = BACKGROUND_FALLBACK_TOTAL_TIMEOUT_MS;
  const problem = "background non-streaming generation exceeded its";
  const signal = signalWithTimeout(context.signal, ceiling, `${problem} total ceiling`);
  try {
    return await generateText(model, request, { ...context, signal });
  } catch (error) {
    if (!signal.aborted || context.signal?.aborted) throw error;
    const { keyId, modelId } = model;
    throw new ProtocolTimeoutError(`[${keyId}/${modelId}] ${problem} ${ceiling / 1000}s total ceiling`);
  }
}

let hasWarnedOfLane = false;

/** Only callers inside the process can send another lane; requests of the pages are checked before. */
function normalizeRequestLane(lane: unknown): GenerationLane | undefined {
  const { data } = generationLaneSchema.optional().safeParse(lane);
  if (data === undefined && lane !== undefined && !hasWarnedOfLane) {
    hasWarnedOfLane = true;
    console.warn(
      `[model-gateway] request.lane=${JSON.stringify(lane)} is not a valid GenerationLane — ` +
        "treating as interactive (dialogue) lane",
    );
  }
  return data;
}
