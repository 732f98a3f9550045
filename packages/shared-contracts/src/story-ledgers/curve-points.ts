import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { putByKey, removeFirstByKey } from "../record-rules/keyed-list";

/** What the points of one pacing or emotion curve stand for. */
export const curveUnitSchema = z.enum(["act", "episode", "chapter", "scene"]);
export type CurveUnit = z.infer<typeof curveUnitSchema>;

interface CurvePoint {
  /** The act, episode, chapter or scene. */
  refId: string;
}

type CurvePointAction<Point extends CurvePoint> =
  | { op: "add_point" | "update_point"; point: Point }
  | { op: "remove_point"; refId: string };

/** A point is always written whole: the last write for a unit wins. */
export function curvePointActionSchema<PointSchema extends z.ZodType<CurvePoint>>(point: PointSchema) {
  return z.discriminatedUnion("op", [
    z.object({ op: z.literal("add_point"), point }),
    z.object({ op: z.literal("update_point"), point }),
    z.object({ op: z.literal("remove_point"), refId: nonEmptyText }),
  ]);
}

export function applyCurvePointActions<Point extends CurvePoint>(
  points: Point[],
  actions: readonly CurvePointAction<Point>[],
): Point[] {
  return actions.reduce(
    (current, action) =>
      action.op === "remove_point"
        ? removeFirstByKey(current, action.refId, refId)
        : putByKey(current, action.point, refId),
    points,
  );
}

function refId(point: CurvePoint): string {
  return point.refId;
}
