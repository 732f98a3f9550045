/*
 * Condenses a list of numbers, in any order, into count, range, mean and population deviation.
 */
import { type DeconDistribution, mean, populationDeviation } from "@tessary/shared-contracts";

export function deconDistribution(values: readonly number[]): DeconDistribution {
  // reduce without a starting value throws on an empty list, so min tests the length first.
  return {
    count: values.length,
    min: values.length === 0 ? 0 : values.reduce((least, value) => Math.min(least, value)),
    avg: mean(values),
    max: values.reduce((most, value) => Math.max(most, value), 0),
    sigma: populationDeviation(values),
  };
}
