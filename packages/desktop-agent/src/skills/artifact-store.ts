/*
 * Keeps artifact records in a map under their ids, in memory only. Both changing methods go
 * through write, so a record with a known id replaces the old one and keeps its place in the list.
 */
import type { SkillArtifactRecord } from "../contracts/skill-run";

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

  /**
   * Stores a copy with the new runId, so a record handed out earlier stays as it was. An unknown
   * id changes nothing.
   */
  attachToRun(id: string, runId: string): void {
    const record = this.records.get(id);
    if (record) this.write({ ...record, runId });
  }

  recordReviewOutput(id: string, reviewContent: string): SkillArtifactRecord | undefined {
    const reviewed = this.records.get(id);
    if (!reviewed) return undefined;
    // The id follows from the reviewed one: a second review of "x" replaces "x:review".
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
