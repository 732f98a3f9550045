import { z } from "zod";
import { listOf } from "../text/record";
import { type CreativeFieldKey, FIELD_TO_KEY } from "./creative-fields";
import type { FieldPatchEntry } from "./field-patches";
import { type ProjectDocument, projectDocumentSchema } from "./project-document";
import { applyEdits, editsBetween, itemId, type ValueEdit, valuesAlong } from "./value-edits";

export type FieldValue<Field extends CreativeFieldKey> = NonNullable<ProjectDocument[(typeof FIELD_TO_KEY)[Field]]>;

/** What the schema of a field does not fill in by itself. */
const LEAST_VALUES: Partial<Record<CreativeFieldKey, unknown>> = {
  creative_brief: { rawRequirement: "" },
  pacing_curve: { unit: "episode" },
  emotion_curve: { unit: "scene" },
  episode_outlines: [],
  growth_curve: [],
  asset_cards: [],
};

/** What counts as a field's value before anything is planned in it. */
export function unplannedValue<Field extends CreativeFieldKey>(field: Field): FieldValue<Field> {
  const schema = projectDocumentSchema.shape[FIELD_TO_KEY[field]];
  return schema.parse(LEAST_VALUES[field] ?? {}) as FieldValue<Field>;
}

/** What a new value changes in the stored one, so that it can be accepted beside the changes of others. */
export function fieldEditsTo(field: CreativeFieldKey, stored: unknown, next: unknown): ValueEdit[] {
  const before = stored ?? unplannedValue(field);
  return editsBetween(before, next).map((edit) => (isAppended(edit, before) ? { ...edit, behind: "" } : edit));
}

/** Whatever comes to the end of a list keeps the order in which it is accepted. */
function isAppended({ path, value, behind }: ValueEdit, before: unknown): boolean {
  if (value === undefined || behind === undefined) return false;
  const list = listOf(valuesAlong(path.slice(0, -1), before)[path.length - 1]);
  return behind === (list.length > 0 ? itemId(list.at(-1)) : null);
}

const valueEditsSchema = z.array(
  z.object({
    path: z.array(z.union([z.string(), z.object({ id: z.string() })])),
    value: z.unknown().optional(),
    behind: z.string().nullable().optional(),
  }),
);

export interface PatchedField {
  /** Missing when the patch takes the field away. */
  value?: unknown;
  /** The edits that no longer fit the stored value. */
  unfit: ValueEdit[];
}

/** The field as it stands once the patch is accepted. */
export function patchField(
  field: CreativeFieldKey,
  stored: unknown,
  { action, data }: Pick<FieldPatchEntry, "action" | "data">,
): PatchedField {
  switch (action) {
    case "edit": {
      const edits = valueEditsSchema.safeParse(data).data;
      return edits ? applyEdits(stored ?? unplannedValue(field), edits) : { value: stored, unfit: [{ path: [] }] };
    }
    case "merge":
      return { value: merge(stored, data), unfit: [] };
    case "set":
      return { value: data, unfit: [] };
    case "delete":
      return { unfit: [] };
  }
}

/** Lists are joined and records overlaid, one level deep. Merging nothing changes nothing. */
function merge(stored: unknown, data: unknown): unknown {
  if (data === undefined || data === null) return stored;
  if (Array.isArray(stored) && Array.isArray(data)) return [...stored, ...data];
  const areStructured = [stored, data].every((value) => typeof value === "object" && value !== null);
  return areStructured ? { ...(stored as object), ...data } : data;
}
