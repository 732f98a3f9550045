import type { BudgetStatus } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import type { ToastStore } from "../../store/toasts";
import { formatCost } from "./usage-formats";

/** Tells the author once a month that a budget line was crossed, and again after the line has moved. */
export function notifyBudgetOnce(budget: BudgetStatus, t: Lookup, showToast: ToastStore["showToast"]): void {
  const { state, softCny, hardCny, monthSpentCny } = budget;
  if (state === "ok") return;
  const now = new Date();
  const month = `${now.getFullYear()}-${String(now.getMonth() + 1).padStart(2, "0")}`;
  const key = `budgetNotified:${month}:${state}:${(state === "hard" ? hardCny : softCny) ?? ""}`;
  try {
    if (localStorage.getItem(key) !== null) return;
    localStorage.setItem(key, "1");
  } catch {
    return; // What cannot be remembered would be told at every visit.
  }
  const amount = formatCost(monthSpentCny);
  if (state === "hard") showToast(t("usagePanel.budgetHardToast", { amount }), "error");
  else showToast(t("usagePanel.budgetSoftToast", { amount }), "info");
}
