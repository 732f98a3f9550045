import { z } from "zod";

/**
 * How much the leader asks the author while it writes a batch: where a scene deserves it, before every scene, in chosen
 * cases only, or never.
 */
export const participationGearSchema = z.enum(["smart", "steer", "balanced", "hands_off"]);
export type ParticipationGear = z.infer<typeof participationGearSchema>;
export const PARTICIPATION_GEAR_DEFAULT: ParticipationGear = "smart";

/** What is worth a question in the gear "balanced". */
export const balancedAskCategorySchema = z.enum(["protagonist_safety", "information_gap", "direction_turn"]);
export type BalancedAskCategory = z.infer<typeof balancedAskCategorySchema>;
export const BALANCED_ASK_CATEGORIES_DEFAULT: readonly BalancedAskCategory[] = balancedAskCategorySchema.options;

/** In the gear "hands_off": whether grey-zone rulings are trusted or stop for the author. */
export const TRUST_ADJUDICATION_DEFAULT = false;
