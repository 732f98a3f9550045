import type { BudgetStatus } from "@tessary/shared-contracts";

/** In yuan; a missing one means no line. */
export type BudgetCaps = Pick<BudgetStatus, "softCny" | "hardCny">;

export interface TypedCaps {
  soft: string;
  hard: string;
}

/** Why what is typed cannot be saved; the first reason that applies. */
export type CapsProblem = "invalid" | "nonPositive" | "crossed";

export function capsProblem({ soft, hard }: TypedCaps): CapsProblem | undefined {
  const amounts = [soft, hard].map((text) => text.trim()).map((text) => (text === "" ? undefined : Number(text)));
  if (amounts.some((amount) => amount !== undefined && !Number.isFinite(amount))) return "invalid";
  if (amounts.some((amount) => amount !== undefined && amount <= 0)) return "nonPositive";
  const [softCny, hardCny] = amounts;
  return softCny !== undefined && hardCny !== undefined && softCny > hardCny ? "crossed" : undefined;
}

/** To the cent. */
export function readCaps({ soft, hard }: TypedCaps): BudgetCaps {
  const read = (text: string) => (text.trim() === "" ? undefined : Math.round(Number(text) * 100) / 100);
  return { softCny: read(soft), hardCny: read(hard) };
}

export const typedCaps = ({ softCny, hardCny }: BudgetCaps): TypedCaps => ({
  soft: String(softCny ?? ""),
  hard: String(hardCny ?? ""),
});

export const sameCaps = (a: BudgetCaps, b: BudgetCaps): boolean => a.softCny === b.softCny && a.hardCny === b.hardCny;
