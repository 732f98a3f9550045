export const DAY_MS = 86_400_000;

/** Midnight on this machine's clock, counted back in calendar days: one of them may have 23 or 25 hours. */
export function startOfDay(now: Date, daysBack = 0): number {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysBack).getTime();
}

export function startOfMonth(now: Date): number {
  return new Date(now.getFullYear(), now.getMonth(), 1).getTime();
}
