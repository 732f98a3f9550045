import { fieldPatchEntrySchema } from "@tessary/shared-contracts";
import { z } from "zod";

const fieldPatchEnvelopeSchema = fieldPatchEntrySchema
  .pick({ field: true, action: true, data: true, fieldVersion: true })
  .partial({ fieldVersion: true })
  .extend({ type: z.literal("field_patch") })
  .loose();

/** A change that a tool proposes to the author, as it stands in the metadata of the tool's reply. */
export type FieldPatchEnvelope = z.infer<typeof fieldPatchEnvelopeSchema>;

/** The proposal, if the metadata is one. */
export function readFieldPatch(metadata: unknown): FieldPatchEnvelope | undefined {
  return fieldPatchEnvelopeSchema.safeParse(metadata).data;
}
