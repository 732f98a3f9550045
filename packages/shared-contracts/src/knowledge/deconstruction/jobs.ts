import { z } from "zod";
import { countFromZero, nonEmptyText } from "../../record-rules/field-rules";
import { contentHashSchema, deconJobIdSchema } from "../identifiers";
import { deconMaterialRefSchema } from "./material-reference";

export const DECON_TIERS = ["coarse", "fine", "deep"] as const;
export const deconTierSchema = z.enum(DECON_TIERS);
export type DeconTier = z.infer<typeof deconTierSchema>;

export const DECON_JOB_STATUSES = [
  "pending",
  "running",
  "paused",
  "done",
  "failed",
  "capped",
  "stale",
  "cancelled",
] as const;
export const deconJobStatusSchema = z.enum(DECON_JOB_STATUSES);
export type DeconJobStatus = z.infer<typeof deconJobStatusSchema>;

/** A material has at most one job in one of these. */
export const DECON_JOB_INFLIGHT_STATUSES: readonly DeconJobStatus[] = ["pending", "running", "paused", "capped"];

const tokenCap = z.number().int().positive();

export const deconBudgetSchema = z.object({
  /** Null means no cap. A job that reaches its cap waits as "capped". */
  totalTokens: tokenCap.nullable(),
  /** By the part of a pass id before the colon, so that "p4" caps the passes of all dimensions together. */
  perPass: z.record(z.string(), tokenCap).default({}),
});
export type DeconBudget = z.infer<typeof deconBudgetSchema>;

export const deconCostPassSchema = z.object({ tokens: countFromZero, calls: countFromZero });
export type DeconCostPass = z.infer<typeof deconCostPassSchema>;

export const deconCostSchema = z.object({
  totalTokens: countFromZero,
  calls: countFromZero,
  /** By the whole pass id. */
  byPass: z.record(z.string(), deconCostPassSchema).default({}),
  /** Some of the tokens were estimated, not reported by the provider. */
  estimated: z.boolean().default(true),
});
export type DeconCost = z.infer<typeof deconCostSchema>;

/** The analysis of one novel. */
export const deconJobSchema = z.object({
  jobId: deconJobIdSchema,
  materialRef: deconMaterialRefSchema,
  tier: deconTierSchema,
  dimensions: z.array(nonEmptyText),
  status: deconJobStatusSchema,
  budget: deconBudgetSchema,
  cost: deconCostSchema,
  /** With the next field, the material as it was when the job was made: it goes on with no other. */
  materialContentHash: contentHashSchema,
  derivedHash: contentHashSchema,
  /** Explains a job that failed, reached its cap or went stale. */
  error: z.string().nullable(),
  createdAt: nonEmptyText,
  updatedAt: nonEmptyText,
});
export type DeconJob = z.infer<typeof deconJobSchema>;
