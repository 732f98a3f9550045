/*
 * Pins how usage figures are written, how rows of work are merged and when a crossed budget line
 * is told, with plain functions in place of translations and toasts.
 */
import type { BudgetStatus } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { installLocalStorage } from "../../../../../tests/support/local-storage";
import { protocolLabel } from "../protocol-label";
import { notifyBudgetOnce } from "./budget-notice";
import { formatTokenCount } from "./format-token-count";
import { formatCost, formatLatency, rowsByStage } from "./usage-formats";

test("figures are as short as they can be", () => {
  expect([999, 1048576].map(formatTokenCount)).toEqual(["999", "1,048,576"]);
  // Four decimals turn 0.00004 into "0.0000", and reading that back as a number leaves "0".
  expect([12.5, 3, 0.123456, 0.00004, 1e6].map(formatCost)).toEqual(["12.5", "3", "0.1235", "0", "1000000"]);
  expect([850, 999, 1000, 1500].map(formatLatency)).toEqual(["850ms", "999ms", "1.0s", "1.5s"]);
  // "constructor" is inherited by every plain object, so a careless lookup by protocol would find
  // a function instead of falling back to the name.
  expect(protocolLabel("constructor", (key) => key)).toBe("constructor");
});

test("work that goes by one name is one row, the most expensive first", () => {
  const name = (key: string) => (/embed$/.test(key) ? "索引" : key);
  const row = (taskType: string | null, calls: number, totalTokens: number | null) => ({
    taskType,
    calls,
    totalTokens,
  });
  const rows = [row("story-sync", 1, 20), row("material-embed", 2, 15), row("craft-index-embed", 3, 8)];
  const unreported = [row("distill-embed", 4, null), row(null, 5, null)];
  // The three embed rows add up to 9 calls and 15 + 8 = 23 tokens, the null adding nothing, under
  // the first row's taskType. A row with no reported tokens sorts last.
  expect(rowsByStage([...rows, ...unreported], name)).toEqual([row("material-embed", 9, 23), rows[0], unreported[1]]);
});

test("a crossed budget line is told once a month, and again when the line moves", () => {
  installLocalStorage();
  const told: string[] = [];
  const show = (budget: Partial<BudgetStatus>) =>
    notifyBudgetOnce(
      { state: "soft", softCny: 100, hardCny: 300, monthSpentCny: 120, ...budget },
      (key, vars) => `${key.split(".")[1]} ${vars?.amount}`,
      (message, level) => told.push(`${message} ${level}`),
    );
  show({ state: "ok" });
  show({});
  // More spending against the same line is not news; moving the line to 110 is, and so is reaching
  // the hard one.
  show({ monthSpentCny: 130 });
  show({ softCny: 110 });
  show({ state: "hard", monthSpentCny: 300 });
  expect(told).toEqual(["budgetSoftToast 120 info", "budgetSoftToast 120 info", "budgetHardToast 300 error"]);
});
