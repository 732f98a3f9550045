import type { BalancedAskCategory, ParticipationGear } from "@tessary/shared-contracts";

/** How much the author takes part, from the panel's header, its settings and the batch banner. */
export const GEAR_OPTIONS: readonly { value: ParticipationGear; key: string }[] = [
  { value: "smart", key: "agent.gearSmart" },
  { value: "steer", key: "agent.gearSteer" },
  { value: "balanced", key: "agent.gearBalanced" },
  { value: "hands_off", key: "agent.gearHandsOff" },
];

/** What the "balanced" gear always asks about. */
export const ASK_CATEGORY_OPTIONS: readonly { value: BalancedAskCategory; key: string }[] = [
  { value: "protagonist_safety", key: "agent.gearAskCategoryProtagonistSafety" },
  { value: "information_gap", key: "agent.gearAskCategoryInformationGap" },
  { value: "direction_turn", key: "agent.gearAskCategoryDirectionTurn" },
];

export const gearLabelKey = (gear: string): string =>
  GEAR_OPTIONS.find(({ value }) => value === gear)?.key ?? "agent.gearSmart";

/** The categories after one was ticked or unticked, in the table's order. The last one stays: then the answer is none. */
export function withCategory(
  categories: readonly BalancedAskCategory[],
  category: BalancedAskCategory,
  isTicked: boolean,
): BalancedAskCategory[] | undefined {
  const changed = ASK_CATEGORY_OPTIONS.map(({ value }) => value).filter((value) =>
    value === category ? isTicked : categories.includes(value),
  );
  return changed.length > 0 ? changed : undefined;
}
