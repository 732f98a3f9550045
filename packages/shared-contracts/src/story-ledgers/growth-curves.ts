import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { givenFields } from "../record-rules/given-fields";
import { removeAllByKey } from "../record-rules/keyed-list";
import { partialRecord } from "../record-rules/partial-record";

export const growthCurvePointSchema = z.object({
  turning_point: z.string(),
  linked_episode_ids: z.array(z.string()).default([]),
});
export type GrowthCurvePoint = z.infer<typeof growthCurvePointSchema>;

/** How one character changes over the story. */
export const growthCurveSchema = z.object({
  character_id: nonEmptyText,
  start_state: z.string(),
  wound_or_lack: z.string().optional(),
  desire: z.string().optional(),
  need: z.string().optional(),
  turning_points: z.array(growthCurvePointSchema).default([]),
  regressions: z.array(z.string()).default([]),
  end_state: z.string().optional(),
  linked_episode_ids: z.array(z.string()).default([]),
});
export type GrowthCurve = z.infer<typeof growthCurveSchema>;

const curveListSchema = z.array(growthCurveSchema);
const singleCurveSchema = growthCurveSchema.transform((curve) => [curve]);
const curvesByCharacterSchema = z
  .record(nonEmptyText, growthCurveSchema.partial({ character_id: true }))
  .transform((curves) =>
    Object.entries(curves).map(([key, { character_id = key, ...curve }]) => ({ character_id, ...curve })),
  );

/**
 * The stored curves as a list. Older projects hold a single curve or a map from character to curve.
 * The shape is chosen by sight and not by trial, so that an error names the field that is wrong.
 */
export const growthCurveFieldSchema = z.unknown().transform((stored, context): GrowthCurve[] => {
  const read = schemaFor(stored).safeParse(stored);
  if (read.success) return read.data;
  for (const { path, message } of read.error.issues) {
    context.issues.push({ code: "custom", path, message, input: stored });
  }
  return z.NEVER;
});

function schemaFor(stored: unknown) {
  if (typeof stored !== "object" || stored === null || Array.isArray(stored)) return curveListSchema;
  // In a map these keys would be characters, and their values curves.
  const holdsText = ["character_id", "start_state"].some((key) => typeof Reflect.get(stored, key) === "string");
  return holdsText ? singleCurveSchema : curvesByCharacterSchema;
}

/** Names only what it sets, so that writing to a stored curve keeps the rest. */
export const growthCurveWriteSchema = partialRecord(growthCurveSchema).extend(
  growthCurveSchema.pick({ character_id: true, start_state: true }).shape,
);
export type GrowthCurveWrite = z.infer<typeof growthCurveWriteSchema>;

export const growthCurveUpdatePatchSchema = partialRecord(growthCurveSchema.omit({ character_id: true }));
export type GrowthCurveUpdatePatch = z.infer<typeof growthCurveUpdatePatchSchema>;

export const growthCurveActionSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("add_curve"), curve: growthCurveWriteSchema }),
  z.object({ op: z.literal("update_curve"), character_id: nonEmptyText, patch: growthCurveUpdatePatchSchema }),
  z.object({ op: z.literal("remove_curve"), character_id: nonEmptyText }),
]);
export type GrowthCurveAction = z.infer<typeof growthCurveActionSchema>;

export function applyGrowthCurveActions(
  curves: readonly GrowthCurve[],
  actions: readonly GrowthCurveAction[],
): GrowthCurve[] {
  return actions.reduce(applyAction, [...curves]);
}

function applyAction(curves: GrowthCurve[], action: GrowthCurveAction): GrowthCurve[] {
  switch (action.op) {
    case "add_curve":
      // A character has one arc: adding to it again changes what is given.
      return (
        changeCurve(curves, action.curve.character_id, action.curve) ?? [
          ...curves,
          growthCurveSchema.parse(action.curve),
        ]
      );
    case "update_curve":
      return changeCurve(curves, action.character_id, action.patch) ?? curves;
    case "remove_curve":
      return removeAllByKey(curves, action.character_id, (curve) => curve.character_id);
  }
}

/** Undefined when the character has no curve. */
function changeCurve(
  curves: GrowthCurve[],
  characterId: string,
  changes: GrowthCurveUpdatePatch,
): GrowthCurve[] | undefined {
  const at = curves.findIndex((curve) => curve.character_id === characterId);
  return at === -1 ? undefined : curves.with(at, growthCurveSchema.parse({ ...curves[at], ...givenFields(changes) }));
}
