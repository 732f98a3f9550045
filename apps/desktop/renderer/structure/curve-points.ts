import { isRecord, listOf } from "@tessary/shared-contracts";
import { oncePerValue } from "../store/creative-fields/once-per-value";

interface Schema<Value> {
  safeParse: (value: unknown) => { data?: Value };
}

/** The points of a stored curve by their scenes, as they are stored. Of a curve with another shape there are none. */
export type StoredPoints = ReadonlyMap<string, object>;

export const NO_POINTS: StoredPoints = new Map();

/** To read thousands of points holds up the page, so each is read when its card is drawn: see `readOnce`. */
export function pointsOfCurve(schema: Schema<unknown>): (curve: unknown) => StoredPoints {
  const pointsOf = oncePerValue((curve): StoredPoints => {
    if (!schema.safeParse({ ...curve, points: [] }).data) return NO_POINTS;
    const { points } = curve as { points?: unknown };
    return new Map(listOf(points).flatMap((point) => (isRecord(point) ? [[`${point.refId}`, point]] : [])));
  });
  return (curve) => (isRecord(curve) ? pointsOf(curve) : NO_POINTS);
}

/** Undefined for a stored value of another shape. */
export const readOnce = <Value>(schema: Schema<Value>) => oncePerValue((value) => schema.safeParse(value).data);
