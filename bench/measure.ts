import { setImmediate as nextTurn } from "node:timers/promises";

/** One line of the table: what was measured, how long it took, what it may take, and the plain way for comparison. */
export interface Measurement {
  name: string;
  /** Median of the rounds, in milliseconds. */
  took: number;
  limitMs?: number;
  /** For what is measured in memory: then `took` counts megabytes, too. */
  limitMB?: number;
  /** The time as a multiple of the plain baseline measured in the same run. */
  ratio?: number;
}

export interface MeasureOptions {
  limitMs?: number;
  rounds?: number;
  /** The plainest way to touch the same data once, so that the figure says something on any machine. */
  baseline?: () => unknown;
}

export const measurements: Measurement[] = [];

/** Runs `work` a few times and adds the median to the table of `npm run bench`. */
export async function measure(name: string, work: () => unknown, options: MeasureOptions = {}): Promise<Measurement> {
  const { limitMs, rounds = 5, baseline } = options;
  const took = await medianTime(work, rounds);
  const plain = baseline && (await medianTime(baseline, rounds));
  const measurement: Measurement = { name, took };
  if (limitMs !== undefined) measurement.limitMs = limitMs;
  if (plain) measurement.ratio = took / plain;
  measurements.push(measurement);
  return measurement;
}

/** Adds a figure that was taken another way, such as a percentile. */
export function record(measurement: Measurement): void {
  measurements.push(measurement);
}

/** The longest time for which nothing else could happen. */
export async function longestStep(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let isDone = false;
  let last = performance.now();
  const end = work().finally(() => {
    isDone = true;
  });
  for (; !isDone; last = performance.now()) {
    await nextTurn();
    longest = Math.max(longest, performance.now() - last);
  }
  await end;
  return longest;
}

async function medianTime(work: () => unknown, rounds: number): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)] ?? 0;
}
