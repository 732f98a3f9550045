import { errorMessage, estimateUsageCost, type ModelConfig, type ModelPricing } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { UsageKeyModelRow } from "./ledger-store";

/** In yuan, not rounded; missing when the model has no price. */
export type CostedUsage = UsageKeyModelRow & { estimatedCost?: number };

/** The prices that the author has entered, by key id and model id. Without a readable configuration there are none. */
export type PriceList = ReadonlyMap<string, ReadonlyMap<string, ModelPricing | undefined>>;

export function readPriceList(readModelConfig: () => ModelConfig, log: Logger): PriceList {
  try {
    return new Map(readModelConfig().keys.map(({ id, models }) => [id, new Map(models.map((m) => [m.id, m.pricing]))]));
  } catch (error) {
    log.warn({ err: errorMessage(error) }, "usage: the model configuration cannot be read — costs are left out");
    return new Map();
  }
}

export function costUsage(rows: readonly UsageKeyModelRow[], prices: PriceList): CostedUsage[] {
  return rows.map((row) => {
    const pricing = prices.get(row.keyId)?.get(row.modelId);
    const estimatedCost = estimateUsageCost({ ...row, inputTokens: freshInputTokens(row) }, pricing);
    return Number.isFinite(estimatedCost) ? { ...row, estimatedCost } : row;
  });
}

/** The providers' counts of the prompt hold its cached tokens, which have a price of their own. */
function freshInputTokens({ protocol, inputTokens, cacheReadTokens }: UsageKeyModelRow): number | null {
  if (protocol === "antigravity-cli" || inputTokens === null) return inputTokens;
  return Math.max(0, inputTokens - (cacheReadTokens ?? 0));
}
