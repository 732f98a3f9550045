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

/**
 * `generatedBy`: the tool, as the author sees it. `nextVersion`: the version that a field would take now; a proposal that
 * brings its own keeps it, for by that version it is known to be outdated.
 */
export function fieldProposals(
  metadata: Metadata,
  generatedBy: string,
  nextVersion: (field: PatchField) => number,
): FieldPatchEntry[] {
  const propose = (field: PatchField, envelope: unknown): FieldPatchEntry[] => {
    const proposal = recordOf(envelope);
    if (!proposal) return [];
    const fieldVersion = versionIn(proposal) ?? nextVersion(field);
    return [{ field, action: "set", data: proposal.data, fieldVersion, generatedBy }];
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

const versionIn = ({ fieldVersion }: Metadata): number | undefined =>
  typeof fieldVersion === "number" ? fieldVersion : undefined;

function ownProposal(
  metadata: Metadata,
  generatedBy: string,
  nextVersion: (field: PatchField) => number,
): FieldPatchEntry[] {
  const { field, action, data } = metadata;
  const known = patchFieldSchema.safeParse(field);
  if (!known.success) return [];
  const change = action === "merge" || action === "delete" ? action : "set";
  const fieldVersion = versionIn(metadata) ?? nextVersion(known.data);
  return [{ field: known.data, action: change, data, fieldVersion, generatedBy }];
}

function storySyncProposals(envelopes: unknown, nextVersion: (field: PatchField) => number): FieldPatchEntry[] {
  return recordsIn(envelopes).flatMap((envelope) => {
    const known = patchFieldSchema.safeParse(envelope.field);
    if (!known.success) return [];
    const fieldVersion = versionIn(envelope) ?? nextVersion(known.data);
    return { field: known.data, action: "set", data: envelope.data, fieldVersion, generatedBy: "story-sync-agent" };
  });
}
