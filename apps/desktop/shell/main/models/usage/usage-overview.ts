/*
 * Gathers the ledger's figures into one reply: after pruning, it fixes one moment and one price
 * list, and sums every window from rows costed with them. The budget part comes from the monthly
 * budget, which gets the same moment but reads the prices for itself.
 */
import type { UsageOverview } from "@tessary/shared-contracts";
import { startOfDay, startOfMonth } from "./calendar-windows";
import { foldModelRows, foldWindowTotals } from "./fold-usage";
import type { MonthlyBudget, MonthlyBudgetNeeds } from "./monthly-budget";
import { costUsage, readPriceList } from "./usage-cost";

export interface UsageOverviewNeeds extends MonthlyBudgetNeeds {
  monthlyBudget: MonthlyBudget;
}

const USAGE_RECENT_LIMIT = 20;

/** What the settings page shows of the ledger. Expired calls are forgotten first, so that a new retention shows. */
export function buildUsageOverview(needs: UsageOverviewNeeds): UsageOverview {
  const { ledger, monthlyBudget, readModelConfig, readUserPreferences, log } = needs;
  const { usageRetentionDays: retentionDays } = readUserPreferences();
  ledger.pruneExpiredLedger(retentionDays);

  const now = new Date();
  // Six days back and today make seven calendar days: on 20 May the window opens with the start of
  // 14 May.
  const weekStart = startOfDay(now, 6);
  const prices = readPriceList(readModelConfig, log);
  const usageSince = (sinceMs: number) => costUsage(ledger.usageByKeyModelSince(sinceMs), prices);
  // Read once for both `last7d` and `byModel`, so that the two agree.
  const lastWeek = usageSince(weekStart);
  const budget = monthlyBudget.buildBudgetStatus(now);
  return {
    today: foldWindowTotals(usageSince(startOfDay(now))),
    last7d: foldWindowTotals(lastWeek),
    total: foldWindowTotals(usageSince(0)),
    month: foldWindowTotals(usageSince(startOfMonth(now))),
    ...(budget && { budget }),
    byModel: foldModelRows(lastWeek),
    byTask: ledger.usageByTaskSince(weekStart),
    recent: ledger.recentUsageLogs(USAGE_RECENT_LIMIT),
    retentionDays,
  };
}
