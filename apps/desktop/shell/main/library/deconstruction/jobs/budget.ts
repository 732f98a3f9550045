/*
 * Keeps a job's ledger of tokens and calls, and checks a planned call against its caps. Charges
 * are booked under the full pass id, but a cap applies to the part before the first colon, so each
 * check adds up the ledger again by that part. No function changes its arguments: a charge yields
 * a new ledger, which the caller has to keep.
 */
import type { DeconBudget, DeconCost, DeconCostPass } from "@tessary/shared-contracts";

const NOTHING: DeconCostPass = { tokens: 0, calls: 0 };

export const emptyCost = (): DeconCost => ({ totalTokens: 0, calls: 0, byPass: {}, estimated: true });

/** The part of a pass id by which its costs are capped. */
const stemOf = (pass: string): string => pass.split(":", 1)[0] ?? pass;

export function deconCostStemTotals(cost: DeconCost): ReadonlyMap<string, DeconCostPass> {
  const totals = new Map<string, DeconCostPass>();
  for (const [pass, { tokens, calls }] of Object.entries(cost.byPass)) {
    const stem = stemOf(pass);
    const { tokens: tokensSoFar, calls: callsSoFar } = totals.get(stem) ?? NOTHING;
    totals.set(stem, { tokens: tokensSoFar + tokens, calls: callsSoFar + calls });
  }
  return totals;
}

/** Whether a call of the pass would go beyond a cap. Reaching it is allowed. */
export function wouldExceedDeconBudget(
  budget: DeconBudget,
  cost: DeconCost,
  pass: string,
  nextCallTokens: number,
): boolean {
  if (budget.totalTokens !== null && cost.totalTokens + nextCallTokens > budget.totalTokens) return true;
  const stem = stemOf(pass);
  // Only own keys count, so a pass named like a member of Object.prototype finds no cap.
  const cap = Object.hasOwn(budget.perPass, stem) ? budget.perPass[stem] : undefined;
  const { tokens } = deconCostStemTotals(cost).get(stem) ?? NOTHING;
  return cap !== undefined && tokens + nextCallTokens > cap;
}

/** The ledger with one more charge. */
export function accumulateDeconCost(
  cost: DeconCost,
  pass: string,
  tokens: number,
  calls = 1,
  estimated = true,
): DeconCost {
  // Rounded before it is added, so the total and the pass grow by the same amount.
  const charge = { tokens: wholeCharge(tokens), calls: wholeCharge(calls) };
  const before = cost.byPass[pass] ?? NOTHING;
  return {
    totalTokens: cost.totalTokens + charge.tokens,
    calls: cost.calls + charge.calls,
    byPass: {
      ...cost.byPass,
      [pass]: { tokens: before.tokens + charge.tokens, calls: before.calls + charge.calls },
    },
    estimated: cost.estimated || estimated,
  };
}

const wholeCharge = (amount: number): number => Math.max(0, Math.round(amount));
