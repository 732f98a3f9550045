/*
 * Turns typed budget lines into amounts and back, and judges them. The check parses with readCaps
 * first, so it sees the same rounded amounts that a save would store.
 */
import type { BudgetStatus } from "@tessary/shared-contracts";

/** In yuan; a missing one means no line. */
export type BudgetCaps = Pick<BudgetStatus, "softCny" | "hardCny">;

export interface TypedCaps {
  soft: string;
  hard: string;
}

/** Why what is typed cannot be saved; the first reason that applies. */
export type CapsProblem = "invalid" | "nonPositive" | "crossed";

export function capsProblem(typed: TypedCaps): CapsProblem | undefined {
  const { softCny, hardCny } = readCaps(typed);
  const amounts = [softCny, hardCny].filter((amount) => amount !== undefined);
  // Must come first: NaN <= 0 and NaN > 5 are both false, so the later tests would let it pass.
  if (!amounts.every(Number.isFinite)) return "invalid";
  if (amounts.some((amount) => amount <= 0)) return "nonPositive";
  return softCny !== undefined && hardCny !== undefined && softCny > hardCny ? "crossed" : undefined;
}

/** To the cent. */
export function readCaps({ soft, hard }: TypedCaps): BudgetCaps {
  // Number reads blank text as 0, hence the test before it. "12.3456" becomes 1235 hundredths,
  // then 12.35.
  const read = (text: string) => (text.trim() === "" ? undefined : Math.round(Number(text) * 100) / 100);
  return { softCny: read(soft), hardCny: read(hard) };
}

export const typedCaps = ({ softCny, hardCny }: BudgetCaps): TypedCaps => ({
  soft: String(softCny ?? ""),
  hard: String(hardCny ?? ""),
});

/**
 * A missing line equals only another missing one, not 0.
 */
export const sameCaps = (a: BudgetCaps, b: BudgetCaps): boolean => a.softCny === b.softCny && a.hardCny === b.hardCny;
