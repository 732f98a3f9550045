import { BudgetExceededError } from "../failures/protocol-errors";
import { dispatchGenerationCallRecord, type GenerationCallRecord, truncateForLedger } from "./usage-sink";

export type BudgetVerdict = { allowed: true } | { allowed: false; spentCny: number; hardCapCny: number };
export type BudgetGate = () => BudgetVerdict;

let budgetGate: BudgetGate | undefined;

export function setBudgetGate(gate: BudgetGate): void {
  budgetGate = gate;
}

/** A gate that is missing or fails allows the call: a fault of the bookkeeping must not stop the author's work. */
export function checkBudgetGate(): BudgetVerdict {
  try {
    return budgetGate?.() ?? { allowed: true };
  } catch (error) {
    console.warn("[model-protocols] budget gate threw (call allowed)", error);
    return { allowed: true };
  }
}

/** What a record says of a call before its outcome is known. */
export type CallIdentity = Omit<GenerationCallRecord, "success" | "latencyMs">;

/** Refuses the call while the month's budget is used up, before anything is sent. */
export function enforceBudgetGateOrThrow(call: CallIdentity): void {
  const verdict = checkBudgetGate();
  if (verdict.allowed) return;
  const refusal = new BudgetExceededError(verdict.spentCny, verdict.hardCapCny);
  dispatchGenerationCallRecord({
    ...call,
    success: false,
    errorKind: "budget",
    errorMessage: truncateForLedger(refusal.message),
    latencyMs: 0,
  });
  throw refusal;
}
