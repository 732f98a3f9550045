/*
 * Adds up usage rows into totals for a window and into one row per model and protocol. Token
 * counts keep "unknown" (`null`) apart from zero, and a cost appears only where some row has one.
 * `foldModelRows` groups first and then folds each group just as a whole window is folded.
 */
import type { UsageCounts, UsageModelRow, UsageTokens, UsageWindowTotals } from "@tessary/shared-contracts";
import type { CostedUsage } from "./usage-cost";

export function foldCounts(rows: readonly UsageCounts[]): UsageCounts {
  const sum = (field: "calls" | "failedCalls") => rows.reduce((total, row) => total + row[field], 0);
  return {
    calls: sum("calls"),
    failedCalls: sum("failedCalls"),
    inputTokens: sumTokenField(rows, "inputTokens"),
    outputTokens: sumTokenField(rows, "outputTokens"),
    thinkingTokens: sumTokenField(rows, "thinkingTokens"),
    cacheReadTokens: sumTokenField(rows, "cacheReadTokens"),
    totalTokens: sumTokenField(rows, "totalTokens"),
  };
}

/** No calls used no tokens; calls that reported none used an unknown number. */
function sumTokenField(rows: readonly UsageTokens[], field: keyof UsageTokens): number | null {
  // Only `null` is dropped, a reported 0 stays: `null` and 5 give 5, `null` and `null` give
  // `null`.
  const reported = rows.map((row) => row[field]).filter((count) => count !== null);
  if (rows.length > 0 && reported.length === 0) return null;
  return reported.reduce((total, count) => total + count, 0);
}

export function foldWindowTotals(rows: readonly CostedUsage[]): UsageWindowTotals {
  const estimatedCost = totalCost(rows);
  return { ...foldCounts(rows), ...(estimatedCost !== undefined && { estimatedCost }) };
}

/** One entry for each model and protocol, in the order in which they first come. */
export function foldModelRows(rows: readonly CostedUsage[]): UsageModelRow[] {
  // The tuple type says that a group has at least one row, which lets its first row supply the
  // model and protocol below.
  const groups = new Map<string, [CostedUsage, ...CostedUsage[]]>();
  for (const row of rows) {
    // Encoding the pair as JSON keeps two different pairs from running together into one key.
    const name = JSON.stringify([row.modelId, row.protocol]);
    const group = groups.get(name);
    if (group) group.push(row);
    else groups.set(name, [row]);
  }
  return [...groups.values()].map((group) => {
    const [{ modelId, protocol }] = group;
    return { keyIds: group.map(({ keyId }) => keyId), modelId, protocol, ...foldWindowTotals(group) };
  });
}

/** To the cent; nothing when no row has a cost. */
export function totalCost(rows: readonly CostedUsage[]): number | undefined {
  // `??` drops missing costs but keeps a cost of 0, so free calls total 0, not `undefined`.
  const costs = rows.flatMap(({ estimatedCost }) => estimatedCost ?? []);
  if (costs.length === 0) return undefined;
  // Rounded once, after adding: three costs of 0.004 make 0.012 and so 0.01, where rounding each
  // first would give 0.
  return Math.round(costs.reduce((total, cost) => total + cost, 0) * 100) / 100;
}
