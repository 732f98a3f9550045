/** 0 for an empty list, as for every measure here. */
export function mean(values: readonly number[]): number {
  if (values.length === 0) return 0;
  let sum = 0;
  for (const value of values) sum += value;
  return sum / values.length;
}

/** The mean of the two middle values when their number is even. */
export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length / 2;
  return mean(sorted.slice(Math.ceil(middle) - 1, Math.floor(middle) + 1));
}

/** The standard deviation of all values, not the estimate from a sample of them. */
export function populationDeviation(values: readonly number[]): number {
  if (values.length === 0) return 0;
  const centre = mean(values);
  let sum = 0;
  for (const value of values) sum += (value - centre) ** 2;
  return Math.sqrt(sum / values.length);
}

/** The deviation as a share of the mean: how uneven the values are, whatever their size. */
export function variationCoefficient(values: readonly number[]): number {
  const centre = mean(values);
  return centre === 0 ? 0 : populationDeviation(values) / centre;
}
