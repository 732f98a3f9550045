import {
  type FieldPatchEntry,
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
    if (!proposal) return [];
    return [{ field, action: "set", data: proposal.data, fieldVersion: nextVersion(field), generatedBy }];
  };
  return [
    ...(isFieldPatch(metadata) ? ownProposal(metadata, generatedBy, nextVersion) : []),
    ...(isFieldPatch(metadata) ? propose("world_setting", metadata.worldConstitutionPatch) : []),
    ...SIDE_PROPOSALS.flatMap(([name, field]) => propose(field, metadata[name])),
    ...storySyncProposals(metadata.storySyncPatches, nextVersion),
    ...propose("story_decisions", metadata.storyDecisionsPatch).map((entry) => ({
      ...entry,
      ...{ fieldVersion: 1, generatedBy: "director-agent" },
    })),
  ];
}

export const isFieldPatch = ({ type, field }: Metadata): boolean => type === "field_patch" && !!field;

function ownProposal(
  { field, action, data }: Metadata,
  generatedBy: string,
  nextVersion: (field: PatchField) => number,
): FieldPatchEntry[] {
  const known = patchFieldSchema.safeParse(field);
  if (!known.success) return [];
  const change = action === "merge" || action === "delete" ? action : "set";
  return [{ field: known.data, action: change, data, fieldVersion: nextVersion(known.data), generatedBy }];
}

function storySyncProposals(envelopes: unknown, nextVersion: (field: PatchField) => number): FieldPatchEntry[] {
  return recordsIn(envelopes).flatMap(({ field, data, fieldVersion }) => {
    const known = patchFieldSchema.safeParse(field);
    if (!known.success) return [];
    const version = typeof fieldVersion === "number" ? fieldVersion : nextVersion(known.data);
    return { field: known.data, action: "set", data, fieldVersion: version, generatedBy: "story-sync-agent" };
  });
}
