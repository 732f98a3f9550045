export interface CountLimits {
  /** Taken where no number was given. */
  usual: number;
  most: number;
}

/** How many the caller wants: a whole number, and at least one. */
export function wantedCount(given: unknown, { usual, most }: CountLimits): number {
  const wanted = typeof given === "number" && Number.isFinite(given) ? Math.round(given) : usual;
  return Math.min(Math.max(wanted, 1), most);
}
