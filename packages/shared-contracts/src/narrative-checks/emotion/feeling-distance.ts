import type { VadTriple } from "../../story-ledgers/emotion-curve";

export function vadDistance(one: VadTriple, other: VadTriple): number {
  // Math.hypot is several times slower, and long series compare millions of pairs.
  return Math.sqrt((one.v - other.v) ** 2 + (one.a - other.a) ** 2 + (one.d - other.d) ** 2);
}

/**
 * How far two courses of feeling lie apart when either may linger: dynamic time warping, per point of the longer one.
 * Only the last row of the table is kept.
 */
export function dtwDistance(target: readonly VadTriple[], actual: readonly VadTriple[]): number {
  if (target.length === 0 || actual.length === 0) return 0;
  const costs = new Float64Array(actual.length).fill(Number.POSITIVE_INFINITY);
  // What it costs to come from before both series: nothing for the very first pair, no way for any other.
  let start = 0;
  for (const wanted of target) {
    let diagonal = start;
    let left = Number.POSITIVE_INFINITY;
    for (const [at, felt] of actual.entries()) {
      const above = costs[at] ?? Number.POSITIVE_INFINITY;
      left = vadDistance(wanted, felt) + Math.min(above, left, diagonal);
      costs[at] = left;
      diagonal = above;
    }
    start = Number.POSITIVE_INFINITY;
  }
  return (costs.at(-1) ?? 0) / Math.max(target.length, actual.length);
}
