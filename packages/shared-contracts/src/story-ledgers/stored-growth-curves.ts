import { isRecord } from "../text/record";
import { growthCurveSchema } from "./growth-curves";

/** A curve as it was found. Only these two fields are certain: one that is damaged elsewhere is still handed out. */
export interface StoredGrowthCurve {
  character_id: string;
  start_state: string;
  [field: string]: unknown;
}

export interface GrowthCurvesRead {
  curves: StoredGrowthCurve[];
  /** Entries that are no curves. */
  skippedCount: number;
}

/** The curves of any shape in which the field was ever stored: a list, a single curve, or curves by character. */
export function readGrowthCurvesDetailed(raw: unknown): GrowthCurvesRead {
  if (raw === null || raw === undefined) return { curves: [], skippedCount: 0 };
  if (Array.isArray(raw)) return readEntries(raw.map((entry) => asGrowthCurve(entry)));
  if (!isRecord(raw)) return { curves: [], skippedCount: 1 };
  const single = asGrowthCurve(raw);
  if (single) return { curves: [single], skippedCount: 0 };
  return readEntries(Object.entries(raw).map(([characterId, entry]) => asGrowthCurve(entry, characterId)));
}

/** Undefined when there are none. */
export function readGrowthCurves(raw: unknown): StoredGrowthCurve[] | undefined {
  const { curves } = readGrowthCurvesDetailed(raw);
  return curves.length > 0 ? curves : undefined;
}

export function readGrowthCurveSkipCount(raw: unknown): number {
  return readGrowthCurvesDetailed(raw).skippedCount;
}

/** `keyFallback` is the key that the entry was stored under; it names the character where the entry does not. */
export function asGrowthCurve(value: unknown, keyFallback?: string): StoredGrowthCurve | undefined {
  if (!isRecord(value)) return undefined;
  const { character_id: own, start_state } = value;
  const character_id = typeof own === "string" && own !== "" ? own : keyFallback;
  if (!character_id || typeof start_state !== "string") return undefined;
  const curve = { ...value, character_id, start_state };
  return growthCurveSchema.safeParse(curve).data ?? curve;
}

function readEntries(entries: (StoredGrowthCurve | undefined)[]): GrowthCurvesRead {
  const curves = entries.filter((entry) => entry !== undefined);
  return { curves, skippedCount: entries.length - curves.length };
}
