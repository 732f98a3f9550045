import type { ContextUsage } from "@tessary/shared-contracts";
import { formatTokenCount } from "../../settings/usage/format-token-count";

/** None while no window is known. */
export function contextUsageView({ usedTokens, windowTokens, redlinePercent }: ContextUsage) {
  if (!windowTokens || windowTokens <= 0) return undefined;
  // The flag is taken from the rounded number, so it agrees with what shows: 79.6 becomes 80 and
  // meets a redline of 80. Use beyond the window stays at 100.
  const percent = Math.min(100, Math.max(0, Math.round((usedTokens / windowTokens) * 100)));
  return {
    percent,
    isRedline: percent >= redlinePercent,
    tooltip: `${formatTokenCount(usedTokens)} / ${formatTokenCount(windowTokens)} tokens`,
  };
}
