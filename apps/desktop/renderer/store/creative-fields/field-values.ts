import { type CreativeFieldKey, type FieldMetadata, markStaleFields } from "@tessary/shared-contracts";

export interface FieldValues {
  /** As they are stored, and not checked here. A field that is missing has no value. */
  creativeFields: Partial<Record<CreativeFieldKey, unknown>>;
  fieldMetadata: Partial<Record<CreativeFieldKey, FieldMetadata>>;
}

/** Of a field that has been neither written nor marked. */
export const DEFAULT_METADATA: FieldMetadata = {
  version: 0,
  source: "user",
  locked: false,
  dependsOn: [],
  stale: false,
};

/**
 * The fields after a write of one; without data it has no value any more. Fields that build on it become stale by the
 * same rule as in the document, which is not loaded again after the window's own writes.
 */
export function writeField(
  { creativeFields, fieldMetadata }: FieldValues,
  field: CreativeFieldKey,
  data: unknown,
  stamp: Pick<FieldMetadata, "version" | "source">,
): FieldValues {
  const { [field]: _replaced, ...others } = creativeFields;
  const described: FieldValues["fieldMetadata"] = {
    ...fieldMetadata,
    [field]: { ...(fieldMetadata[field] ?? DEFAULT_METADATA), ...stamp, stale: false },
  };
  for (const affected of markStaleFields([], field)) {
    described[affected] = { ...(fieldMetadata[affected] ?? { ...DEFAULT_METADATA, source: "agent" }), stale: true };
  }
  return {
    creativeFields: data === undefined ? others : { ...creativeFields, [field]: data },
    fieldMetadata: described,
  };
}

export function editField(values: FieldValues, field: CreativeFieldKey, data: unknown): FieldValues {
  const version = (values.fieldMetadata[field]?.version ?? 0) + 1;
  return writeField(values, field, data, { version, source: "user" });
}
