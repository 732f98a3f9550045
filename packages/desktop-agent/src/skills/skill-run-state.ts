/*
 * Builds the state of a skill run and carries it to its stored form and back, both ways through
 * `createSkillRunState`.
 */
import type { SerializedSkillRunState } from "@tessary/shared-contracts";
import type { SkillRunState } from "../contracts/skill-run";

/** Lists that are missing start empty; those that are given are copied. */
export function createSkillRunState(fields: Partial<SkillRunState> & Pick<SkillRunState, "skill">): SkillRunState {
  // A cache that is given stays the same Map. Without one it is built from these references, where
  // the later of two with the same key wins.
  const resolvedReferences = [...(fields.resolvedReferences ?? [])];
  return {
    ...fields,
    completedNodeIds: [...(fields.completedNodeIds ?? [])],
    loadedReferenceKeys: [...(fields.loadedReferenceKeys ?? [])],
    writtenArtifactIds: [...(fields.writtenArtifactIds ?? [])],
    resolvedReferences,
    referenceCache: fields.referenceCache ?? new Map(resolvedReferences.map((reference) => [reference.key, reference])),
  };
}

export function serializeSkillRunState(state?: SkillRunState): SerializedSkillRunState | undefined {
  if (!state) return undefined;
  // JSON would turn the Map into `{}`, so it is left out; restoring builds it again from
  // `resolvedReferences`.
  const { referenceCache, ...stored } = createSkillRunState(state);
  return stored;
}

export function restoreSkillRunState(stored?: SerializedSkillRunState): SkillRunState | undefined {
  return stored && createSkillRunState(stored);
}
