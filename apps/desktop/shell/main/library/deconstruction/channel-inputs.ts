import {
  type DeconBudget,
  type DeconReviewCheckpoint,
  deconBudgetSchema,
  deconReviewCheckpointSchema,
  deconTierSchema,
  isFilledText,
  isRecord,
  textUnlessEmpty,
} from "@tessary/shared-contracts";
import type { DeconJobInput } from "./jobs/create-job";

// Pages may be of another version, and a channel answers what is wrong with a request.

const fieldOf = (input: unknown, field: string): unknown => (isRecord(input) ? input[field] : undefined);

export const coerceJobId = (input: unknown): string | undefined => textUnlessEmpty(fieldOf(input, "jobId"));

export const BAD_BUDGET = "budget 形态坏（totalTokens 须为正整数或 null；perPass 须为正整数表）";

/** Undefined for anything but a budget, whose total has to be given even where there is no limit. */
export function coerceBudget(input: unknown): DeconBudget | undefined {
  if (!isRecord(input)) return undefined;
  const { totalTokens, perPass } = input;
  return deconBudgetSchema.safeParse({ totalTokens, ...(isRecord(perPass) && { perPass }) }).data;
}

/** The first fault, in the order of the fields, or the request. */
export function coerceCreateInput(input: unknown): { fault: string } | { job: DeconJobInput } {
  if (!isRecord(input)) return { fault: "decon:create 需要 {materialId, tier}" };
  const materialId = textUnlessEmpty(input.materialId);
  if (!materialId) return { fault: "decon:create 需要 materialId" };
  const tier = deconTierSchema.safeParse(input.tier).data;
  if (!tier) return { fault: "decon:create tier 须为 coarse|fine|deep 之一" };

  const dimensions = input.dimensions ?? [];
  const isListed = Array.isArray(dimensions) && dimensions.every(isFilledText);
  if (!isListed) return { fault: "decon:create dimensions 须为非空字符串数组" };
  const { reviewCheckpoints } = input;
  if (reviewCheckpoints !== undefined && typeof reviewCheckpoints !== "boolean") {
    return { fault: "decon:create reviewCheckpoints 须为布尔（缺省 = 闸门默认开）" };
  }
  const budget = coerceBudget(input.budget);
  if (!budget && (input.budget ?? undefined) !== undefined) return { fault: `decon:create ${BAD_BUDGET}` };
  return { job: { materialId, tier, dimensions, budget, reviewCheckpoints } };
}

export function coerceReviewInput(input: unknown): { jobId: string; checkpoint: DeconReviewCheckpoint } | undefined {
  const jobId = coerceJobId(input);
  const checkpoint = deconReviewCheckpointSchema.safeParse(fieldOf(input, "checkpoint")).data;
  return jobId && checkpoint ? { jobId, checkpoint } : undefined;
}
