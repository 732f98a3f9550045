import type { VadTriple } from "../../story-ledgers/emotion-curve";
import { isRecord, recordOf } from "../../text/record";
import type { WorldPatch } from "../../world-state/world-records";

/** An emotion curve of which only the list of points is certain. */
export interface PlannedFeelings {
  points: readonly PlannedFeelingPoint[];
  catharsis_points?: readonly string[];
}

export interface PlannedFeelingPoint {
  refId?: string;
  sceneVad?: Partial<VadTriple> | null;
  characters?: unknown;
}

/** What one character feels, point by point. */
export type FeelingSeries = Map<string, VadTriple[]>;

/** Null unless all three coordinates are finite numbers. They may lie outside the range that is stored. */
export function parseVadTriple(value: unknown): VadTriple | null {
  const { v, a, d } = recordOf(value) ?? {};
  return isFiniteNumber(v) && isFiniteNumber(a) && isFiniteNumber(d) ? { v, a, d } : null;
}

/** What the patch says for itself comes first, then how things are, then how the reader sees them. */
export function extractVadFromPatchValue(value: unknown): VadTriple | null {
  if (!isRecord(value)) return null;
  const { objective, reader_perceived } = value;
  return (
    parseVadTriple(value.vad) ??
    parseVadTriple(recordOf(objective)?.vad) ??
    parseVadTriple(recordOf(reader_perceived)?.vad)
  );
}

/** The last point of each scene, at the place of its first one. */
export function dedupePointsByRefId<Point extends Pick<PlannedFeelingPoint, "refId">>(
  points: readonly Point[],
): Point[] {
  return [...new Map(points.map((point) => [point.refId, point])).values()];
}

export function buildCharacterVadSeriesFromCurve({ points }: Pick<PlannedFeelings, "points">): FeelingSeries {
  const series: FeelingSeries = new Map();
  for (const { characters } of points) {
    if (!Array.isArray(characters)) continue;
    for (const character of characters) {
      if (isRecord(character)) continueSeries(series, character.characterId, parseVadTriple(character.vad));
    }
  }
  return series;
}

/** What the chapters made the characters feel, in story time. */
export function buildCharacterVadSeriesFromPatches(
  patches: readonly Pick<WorldPatch, "axis" | "subjectId" | "storyTime" | "value">[],
): FeelingSeries {
  const series: FeelingSeries = new Map();
  const feelings = patches.filter((patch) => patch.axis === "emotional").sort((a, b) => a.storyTime - b.storyTime);
  for (const { subjectId, value } of feelings) continueSeries(series, subjectId, extractVadFromPatchValue(value));
  return series;
}

/** Where each point wants to bring the reader; undefined where it does not say. */
export function buildSceneVadSeries({ points }: Pick<PlannedFeelings, "points">): (Partial<VadTriple> | undefined)[] {
  return points.map((point) => point.sceneVad ?? undefined);
}

function continueSeries(series: FeelingSeries, id: unknown, vad: VadTriple | null): void {
  if (typeof id !== "string" || id === "" || !vad) return;
  const known = series.get(id);
  if (known) known.push(vad);
  else series.set(id, [vad]);
}

function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
