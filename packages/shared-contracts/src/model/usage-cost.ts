import type { ModelPricing } from "./model-defaults";

/** The tokens of one model call, or of many. An endpoint that does not report a count leaves it out. */
export interface UsedTokens {
  inputTokens?: number | null;
  outputTokens?: number | null;
  thinkingTokens?: number | null;
  cacheReadTokens?: number | null;
}

/** In yuan; nothing for a model without a price, which is not the same as free. */
export function estimateUsageCost(tokens: UsedTokens, pricing: ModelPricing = {}): number | undefined {
  if (Object.values(pricing).every((price) => price === undefined)) return undefined;
  const { inputPerMillion: input = 0, outputPerMillion: output = 0, cachedInputPerMillion: cached = input } = pricing;
  const { inputTokens, outputTokens, thinkingTokens, cacheReadTokens } = tokens;
  const cost =
    (inputTokens ?? 0) * input +
    ((outputTokens ?? 0) + (thinkingTokens ?? 0)) * output +
    (cacheReadTokens ?? 0) * cached;
  return cost / 1_000_000;
}
