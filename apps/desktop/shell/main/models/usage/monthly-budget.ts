import type { BudgetVerdict } from "@tessary/model-protocols";
import type { BudgetStatus, ModelConfig, UserPreferences } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { DAY_MS, startOfMonth } from "./calendar-windows";
import { totalCost } from "./fold-usage";
import type { UsageLedger } from "./ledger-store";
import { costUsage, readPriceList } from "./usage-cost";

export interface MonthlyBudgetNeeds {
  ledger: UsageLedger;
  log: Logger;
  readModelConfig: () => ModelConfig;
  /** Caps come clamped, and the soft one never above the hard one. */
  readUserPreferences: () => UserPreferences;
}

export type MonthlyBudget = ReturnType<typeof createMonthlyBudget>;

/** What the author's model calls cost this month, held against the caps that the author has set. */
export function createMonthlyBudget({ ledger, log, readModelConfig, readUserPreferences }: MonthlyBudgetNeeds) {
  const monthSpentCny = (now: Date): number => {
    const rows = ledger.runningUsageSince(startOfMonth(now));
    return totalCost(costUsage(rows, readPriceList(readModelConfig, log))) ?? 0;
  };

  return {
    /** Nothing when the author has set no cap. */
    buildBudgetStatus(now: Date): BudgetStatus | undefined {
      const { budgetSoftCny: softCny, budgetHardCny: hardCny, usageRetentionDays } = readUserPreferences();
      if (softCny === undefined && hardCny === undefined) return undefined;
      const spent = monthSpentCny(now);
      const reached = (cap: number | undefined) => cap !== undefined && spent >= cap;
      return {
        ...(softCny !== undefined && { softCny }),
        ...(hardCny !== undefined && { hardCny }),
        state: reached(hardCny) ? "hard" : reached(softCny) ? "soft" : "ok",
        monthSpentCny: spent,
        ...(isMonthWindowTruncated(now, usageRetentionDays) && { windowTruncated: true }),
      };
    },

    /** Asked before every model call. A fault of the bookkeeping lets the call pass. */
    budgetGate(): BudgetVerdict {
      try {
        const { budgetHardCny: hardCapCny } = readUserPreferences();
        if (hardCapCny === undefined) return { allowed: true };
        const spentCny = monthSpentCny(new Date());
        return spentCny >= hardCapCny ? { allowed: false, spentCny, hardCapCny } : { allowed: true };
      } catch (error) {
        log.warn(
          { err: errorMessage(error) },
          "budget gate evaluation failed (allowing call — best-effort enforcement)",
        );
        return { allowed: true };
      }
    },
  };
}

function isMonthWindowTruncated(now: Date, retentionDays: number): boolean {
  return now.getTime() - retentionDays * DAY_MS > startOfMonth(now);
}
