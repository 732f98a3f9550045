import {
  type FieldPatchEntry,
  fieldPatchEntrySchema,
  type PatchField,
  patchFieldSchema,
  recordOf,
  recordsIn,
} from "@tessary/shared-contracts";

type Metadata = Record<string, unknown>;

/** What rides along with the result of a write tool, and the field that it is for. */
const SIDE_PROPOSALS = [
  ["infoReleasePatch", "info_release_map"],
  ["emotionCurvePatch", "emotion_curve"],
  ["sceneGraphPatch", "scene_graph"],
  ["promiseRegistryPatch", "promise_registry"],
] as const;

/** `generatedBy`: the tool, as the author sees it. `nextVersion`: the version that a field would take now. */
export function fieldProposals(
  metadata: Metadata,
  generatedBy: string,
  nextVersion: (field: PatchField) => number,
): FieldPatchEntry[] {
  const propose = (field: PatchField, envelope: unknown): FieldPatchEntry[] => {
    const proposal = recordOf(envelope);
    return proposal ? [{ field, ...changeIn(proposal, nextVersion(field)), generatedBy }] : [];
  };
  const own = patchFieldSchema.safeParse(metadata.field).data;
  return [
    ...(isFieldPatch(metadata) && own ? propose(own, metadata) : []),
    ...(isFieldPatch(metadata) ? propose("world_setting", metadata.worldConstitutionPatch) : []),
    ...SIDE_PROPOSALS.flatMap(([name, field]) => propose(field, metadata[name])),
    ...storySyncProposals(metadata.storySyncPatches, nextVersion),
    ...propose("story_decisions", metadata.storyDecisionsPatch).map((entry) => ({
      ...entry,
      fieldVersion: 1,
      generatedBy: "director-agent",
    })),
  ];
}

export const isFieldPatch = ({ type, field }: Metadata): boolean => type === "field_patch" && !!field;

/** A proposal that brings its own version keeps it, for by that version it is known to be outdated. */
function changeIn({ action, data, fieldVersion }: Metadata, nextVersion: number) {
  return {
    action: fieldPatchEntrySchema.shape.action.safeParse(action).data ?? "set",
    data,
    fieldVersion: typeof fieldVersion === "number" ? fieldVersion : nextVersion,
  };
}

function storySyncProposals(envelopes: unknown, nextVersion: (field: PatchField) => number): FieldPatchEntry[] {
  return recordsIn(envelopes).flatMap((envelope) => {
    const field = patchFieldSchema.safeParse(envelope.field).data;
    return field ? { field, ...changeIn(envelope, nextVersion(field)), generatedBy: "story-sync-agent" } : [];
  });
}
