import { z } from "zod";
import type { VadTriple } from "../../story-ledgers/emotion-curve";

/** The change of arousal up to which a step counts as flat. */
export const FLAT_DELTA_THRESHOLD = 0.05;

export const TOPOLOGY_DIRECTIONS = ["rise", "fall", "flat", "peak"] as const;
export type TopologyDirection = (typeof TOPOLOGY_DIRECTIONS)[number];

/** How the scenes lead the reader up and down. */
export const readerTopologyMetricSchema = z.object({
  /** One for each point of the curve. */
  directions: z.array(z.enum(TOPOLOGY_DIRECTIONS)).default([]),
  /** Peaks included. */
  maxConsecutiveRise: z.number().min(0),
  maxConsecutiveFlat: z.number().min(0),
  /** Some points say nothing about the reader; their steps count as flat. */
  degraded: z.boolean(),
});
export type ReaderTopologyMetric = z.infer<typeof readerTopologyMetricSchema>;

export function verifyReaderTopology(series: readonly (Partial<VadTriple> | null | undefined)[]): ReaderTopologyMetric {
  const arousals = series.map(arousalOf);
  const directions = arousals.map((arousal, at) => directionOf(arousals[at - 1], arousal, arousals[at + 1]));
  return {
    directions,
    maxConsecutiveRise: longestRun(directions, ["rise", "peak"]),
    maxConsecutiveFlat: longestRun(directions, ["flat"]),
    degraded: series.length === 0 || arousals.includes(undefined),
  };
}

function arousalOf(point: Partial<VadTriple> | null | undefined): number | undefined {
  return typeof point?.a === "number" && !Number.isNaN(point.a) ? point.a : undefined;
}

function directionOf(before?: number, arousal?: number, after?: number): TopologyDirection {
  if (before === undefined || arousal === undefined) return "flat";
  const delta = arousal - before;
  if (delta < -FLAT_DELTA_THRESHOLD) return "fall";
  if (delta <= FLAT_DELTA_THRESHOLD) return "flat";
  return after === undefined || after < arousal - FLAT_DELTA_THRESHOLD ? "peak" : "rise";
}

function longestRun(directions: readonly TopologyDirection[], counted: readonly TopologyDirection[]): number {
  let longest = 0;
  let run = 0;
  for (const direction of directions) {
    run = counted.includes(direction) ? run + 1 : 0;
    longest = Math.max(longest, run);
  }
  return longest;
}
