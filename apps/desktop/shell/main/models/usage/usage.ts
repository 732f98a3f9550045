/*
 * Puts the usage functions together: the database gives the ledger, the ledger and the settings
 * give the monthly budget, and the overview draws on all of them.
 */
import type { StoryDatabase } from "../../ground/database/connection";
import { createUsageLedger } from "./ledger-store";
import { createMonthlyBudget, type MonthlyBudgetNeeds } from "./monthly-budget";
import { buildUsageOverview } from "./usage-overview";

export interface UsageNeeds extends Omit<MonthlyBudgetNeeds, "ledger"> {
  database: Pick<StoryDatabase, "getDb">;
}

export type Usage = ReturnType<typeof createUsage>;

/** What the author's model calls use and cost. */
export function createUsage({ database, ...settings }: UsageNeeds) {
  // Recording, clearing, the gate and the overview share this one ledger, so a recorded call
  // counts when the gate is next asked.
  const ledger = createUsageLedger(database, settings.log);
  const needs = { ...settings, ledger };
  const monthlyBudget = createMonthlyBudget(needs);
  return {
    insertUsageLog: ledger.insertUsageLog,
    pruneExpiredLedger: ledger.pruneExpiredLedger,
    clearLedger: ledger.clearLedger,
    budgetGate: monthlyBudget.budgetGate,
    buildUsageOverview: () => buildUsageOverview({ ...needs, monthlyBudget }),
  };
}
