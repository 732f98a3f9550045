import type { CreativeFieldKey, FieldMetadata, ProjectDocument } from "@tessary/shared-contracts";

const UNWRITTEN: FieldMetadata = { version: 0, source: "agent", locked: false, dependsOn: [], stale: true };

export function describeField(
  document: ProjectDocument,
  field: CreativeFieldKey,
  metadata: FieldMetadata,
): ProjectDocument {
  return { ...document, field_metadata: { ...document.field_metadata, [field]: metadata } };
}

/** Marks fields that may no longer fit what they build on. The author's lock does not keep the mark away. */
export function withStaleFields(document: ProjectDocument, fields: readonly CreativeFieldKey[]): ProjectDocument {
  return fields.reduce(
    (marked, field) =>
      describeField(marked, field, { ...(document.field_metadata?.[field] ?? UNWRITTEN), stale: true }),
    document,
  );
}
