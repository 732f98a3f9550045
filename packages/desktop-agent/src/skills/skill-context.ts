/*
 * Builds the context that a skill's run reads from and adds to. Artifacts are looked up by id in
 * the store, and absent lists, summary and cache get empty values.
 */
import type { SkillContext } from "../contracts/skill-run";
import type { InMemoryArtifactStore } from "./artifact-store";

export interface SkillContextInput
  extends Partial<Pick<SkillContext, "resolvedReferences" | "referenceCache" | "skillRunState">> {
  sessionId: string;
  runStatus: SkillContext["runtime"]["runStatus"];
  recentSummary?: string;
  requestedArtifactIds?: readonly string[];
  referenceArtifactIds?: readonly string[];
  artifactStore: Pick<InMemoryArtifactStore, "read">;
}

/** Artifacts that the store does not hold are left out. */
export function buildSkillContext(input: SkillContextInput): SkillContext {
  // An empty array adds nothing to the result, so unknown ids vanish while the others keep their
  // order.
  const stored = (ids: readonly string[] = []) => ids.flatMap((id) => input.artifactStore.read(id) ?? []);
  // A list or cache that is passed in is used itself, not copied: references loaded later show up
  // at the caller too.
  return {
    runtime: { sessionId: input.sessionId, runStatus: input.runStatus },
    summary: input.recentSummary ?? "",
    artifacts: stored(input.requestedArtifactIds),
    references: stored(input.referenceArtifactIds),
    resolvedReferences: input.resolvedReferences ?? [],
    referenceCache: input.referenceCache ?? new Map(),
    skillRunState: input.skillRunState,
  };
}
