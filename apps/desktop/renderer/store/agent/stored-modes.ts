import {
  BALANCED_ASK_CATEGORIES_DEFAULT,
  type BalancedAskCategory,
  BEHAVIOR_MODE_DEFAULT,
  balancedAskCategorySchema,
  behaviorModeSchema,
  PARTICIPATION_GEAR_DEFAULT,
  type ParticipationOptions,
  PERMISSION_MODE_DEFAULT,
  participationGearSchema,
  permissionModeSchema,
  TRUST_ADJUDICATION_DEFAULT,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { storage } from "../storage";
import type { SessionModeFields } from "./session-state";

/** The modes that the window showed last, for the next conversation. Whatever is no mode counts as absent. */
export const readStoredModes = (): SessionModeFields => ({
  agentMode: permissionModeSchema.catch(PERMISSION_MODE_DEFAULT).parse(storage.get("agentMode")),
  agentBehaviorMode: behaviorModeSchema.catch(BEHAVIOR_MODE_DEFAULT).parse(storage.get("agentBehaviorMode")),
  agentParticipationGear: participationGearSchema
    .catch(PARTICIPATION_GEAR_DEFAULT)
    .parse(storage.get("agentParticipationGear")),
  agentBalancedAskCategories: z
    .array(balancedAskCategorySchema)
    .min(1)
    .catch([...BALANCED_ASK_CATEGORIES_DEFAULT])
    .parse(storage.get("agentBalancedAskCategories")),
  agentTrustAdjudication: z.boolean().catch(TRUST_ADJUDICATION_DEFAULT).parse(storage.get("agentTrustAdjudication")),
});

export function storeModes(modes: Partial<SessionModeFields>): void {
  for (const [key, value] of Object.entries(modes)) storage.set(key, value);
}

/**
 * What a change of the gear has to say about its companions: nothing while they are as in every new conversation.
 * `explicitSync`: the conversation has had others, so that a return to these must be said too.
 */
export function gearOptionsIfChanged(
  categories: readonly BalancedAskCategory[],
  trustAdjudication: boolean,
  explicitSync = false,
): Required<ParticipationOptions> | undefined {
  const isDefault =
    categories.length === BALANCED_ASK_CATEGORIES_DEFAULT.length &&
    BALANCED_ASK_CATEGORIES_DEFAULT.every((category) => categories.includes(category)) &&
    trustAdjudication === TRUST_ADJUDICATION_DEFAULT;
  return isDefault && !explicitSync ? undefined : { balancedAskCategories: [...categories], trustAdjudication };
}
