import type { ContinuationSnapshot } from "@tessary/shared-contracts";
import type { RestoredContinuationSnapshot } from "../contracts/continuation";
import type { SkillArtifactRecord, SkillContext } from "../contracts/skill-run";

/** Artifacts that skills hand on to each other, for as long as the process lives. */
export class InMemoryArtifactStore {
  private readonly records = new Map<string, SkillArtifactRecord>();

  list(): SkillArtifactRecord[] {
    return [...this.records.values()];
  }

  read(id: string): SkillArtifactRecord | undefined {
    return this.records.get(id);
  }

  write(record: SkillArtifactRecord): void {
    this.records.set(record.id, record);
  }

  attachToRun(id: string, runId: string): void {
    const record = this.records.get(id);
    if (record) this.write({ ...record, runId });
  }

  recordReviewOutput(id: string, reviewContent: string): SkillArtifactRecord | undefined {
    const reviewed = this.records.get(id);
    if (!reviewed) return undefined;
    const review = {
      id: `${id}:review`,
      type: "review_report",
      title: `${reviewed.title} review`,
      content: reviewContent,
      tags: [...reviewed.tags, "review"],
      reviewOf: id,
      runId: reviewed.runId,
    };
    this.write(review);
    return review;
  }
}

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
  const stored = (ids: readonly string[] = []) => ids.flatMap((id) => input.artifactStore.read(id) ?? []);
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

export function restoreContinuationSnapshot(snapshot: ContinuationSnapshot): RestoredContinuationSnapshot {
  const { sessionId, compacted, workflowState } = snapshot;
  return { sessionId, summary: compacted.summary, tail: compacted.tail, workflowState };
}
