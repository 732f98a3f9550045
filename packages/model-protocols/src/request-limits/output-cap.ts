import { type ResolvedModel, type TextGenerationRequest, THINKING_PROFILES } from "@tessary/shared-contracts";
import { extractMaxTokensLimit } from "./endpoint-refusals";

/** Output cap of a request that sets none, and the most that any whole (not streamed) answer is asked for. */
export const MAX_TOKENS_GUARDRAIL = 32_768;
/** Anthropic endpoints want a cap with every request. */
export const ANTHROPIC_FALLBACK_MAX_TOKENS = 16_384;
/** The ceiling of these models is far above what one answer should take. */
export const KIMI_K3_STREAM_CAP_CLAMP = 262_144;

type CapModel = Pick<ResolvedModel, "thinkingKind" | "limits">;
type CapRequest = Pick<TextGenerationRequest, "maxTokens" | "thinking">;

export function clampToModelCeiling({ limits }: CapModel, cap: number): number {
  return Math.min(cap, limits?.maxOutputTokens ?? cap);
}

/** The output cap of a streamed answer, which may use the model's whole ceiling. */
export function resolveStreamingCap(model: CapModel, request: CapRequest): number {
  let cap = request.maxTokens
    ? clampToModelCeiling(model, request.maxTokens)
    : (model.limits?.maxOutputTokens ?? MAX_TOKENS_GUARDRAIL);
  if (!request.maxTokens && model.thinkingKind === "kimi-k3") cap = Math.min(cap, KIMI_K3_STREAM_CAP_CLAMP);
  return applyThinkingMinTotalTokens(model, request, cap);
}

/** Reasoning and answer share the cap: where a model reasons at length, a small cap would leave no room to answer. */
export function applyThinkingMinTotalTokens({ thinkingKind }: CapModel, { thinking }: CapRequest, cap: number): number {
  const floor = thinkingKind && THINKING_PROFILES[thinkingKind].minTotalTokens;
  const thinks = thinking !== undefined && thinking.level !== "auto" && thinking.level !== "off";
  if (!floor || !thinks || cap >= floor) return cap;
  console.warn(
    `[model-protocols] request maxTokens ${cap} is below the ${thinkingKind} thinking floor ${floor} ` +
      `(reasoning + answer share the budget); raising the cap to ${floor} (CR-007)`,
  );
  return floor;
}

/** The cap to try after an endpoint refused `refusedCap`: the limit that it names, if any. */
export function anthropicFallbackCap(refusal: unknown, refusedCap: number): number {
  return extractMaxTokensLimit(refusal, refusedCap) ?? ANTHROPIC_FALLBACK_MAX_TOKENS;
}
