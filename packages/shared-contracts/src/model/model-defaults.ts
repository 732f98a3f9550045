/*
 * Holds the numeric limits for a model's defaults and prices as plain constants and builds the zod
 * schemas from them. The field lists are read off the same objects, so a field added there shows
 * up in its list too. In both schemas an absent field means nothing was set, which differs from
 * zero.
 */
import { z } from "zod";

/**
 * Both bounds are inclusive: a temperature of 2 passes and 2.01 fails.
 */
export interface ModelDefaultRange {
  min: number;
  max: number;
  integer: boolean;
}

/** What the settings page accepts and a key file may hold, for each default of a model. */
export const MODEL_DEFAULT_RANGES = {
  temperature: { min: 0, max: 2, integer: false },
  topP: { min: 0, max: 1, integer: false },
  frequencyPenalty: { min: -2, max: 2, integer: false },
  presencePenalty: { min: -2, max: 2, integer: false },
  contextWindow: { min: 1, max: 100_000_000, integer: true },
  maxOutputTokens: { min: 1, max: 10_000_000, integer: true },
} as const satisfies Record<string, ModelDefaultRange>;

export type ModelDefaultField = keyof typeof MODEL_DEFAULT_RANGES;
/**
 * `Object.keys` is typed as `string[]`, hence the cast; the order is that of the declaration
 * above.
 */
export const MODEL_DEFAULT_FIELDS = Object.keys(MODEL_DEFAULT_RANGES) as ModelDefaultField[];

const sampling = ({ min, max }: ModelDefaultRange) => z.number().min(min).max(max).optional();
/**
 * Takes whole numbers from `min` upward and reads no other part of the range; with a `min` of 1,
 * zero is refused.
 */
const tokens = ({ min }: ModelDefaultRange) => z.number().int().min(min).optional();

/** What a model uses where a request says nothing. */
export const modelDefaultsSchema = z
  .object({
    temperature: sampling(MODEL_DEFAULT_RANGES.temperature),
    topP: sampling(MODEL_DEFAULT_RANGES.topP),
    frequencyPenalty: sampling(MODEL_DEFAULT_RANGES.frequencyPenalty),
    presencePenalty: sampling(MODEL_DEFAULT_RANGES.presencePenalty),
    contextWindow: tokens(MODEL_DEFAULT_RANGES.contextWindow),
    maxOutputTokens: tokens(MODEL_DEFAULT_RANGES.maxOutputTokens),
  })
  .refine((defaults) => Object.values(defaults).some((value) => value !== undefined), {
    error: "defaults must carry at least one field — an empty object has no semantics (ABSENT = no defaults)",
  });
export type ModelDefaults = z.infer<typeof modelDefaultsSchema>;

export const MODEL_PRICING_RANGE = { min: 0, max: Number.MAX_SAFE_INTEGER } as const;

/**
 * A price of 0 is kept and counts as a price, while an absent one leaves the field unpriced.
 */
const price = z.number().min(MODEL_PRICING_RANGE.min).optional();

/** Yuan per million tokens. Prices serve the cost estimate only; no request carries them. */
export const pricingSchema = z.object({
  inputPerMillion: price,
  outputPerMillion: price,
  cachedInputPerMillion: price,
});
export type ModelPricing = z.infer<typeof pricingSchema>;

export type ModelPricingField = keyof ModelPricing;
export const MODEL_PRICING_FIELDS = Object.keys(pricingSchema.shape) as ModelPricingField[];
