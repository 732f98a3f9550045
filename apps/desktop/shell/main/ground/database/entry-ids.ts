// These ids hold that of their project, so they are unique over all projects and stored as they are.

export function settingEntryId(projectId: string, settingId: string): string {
  return `${projectId}:${settingId}`;
}

export function chapterChunkEntryId(projectId: string, chapterId: string, chunkIndex: number): string {
  return `${projectId}:${chapterId}#c${chunkIndex}`;
}

const SUMMARY_MARK = "#summary";

export function chapterSummaryEntryId(projectId: string, episodeId: string): string {
  return `${projectId}:${episodeId}${SUMMARY_MARK}`;
}

export function episodeOfSummaryEntry(projectId: string, entryId: string): string {
  return entryId.slice(`${projectId}:`.length, -SUMMARY_MARK.length);
}

export type VectorKind = "body" | "identity" | "chunk";

/** A chunk has one vector, whose id is the entry's own. */
export function vectorIdOf(entryId: string, kind: VectorKind): string {
  return kind === "chunk" ? entryId : `${entryId}#${kind}`;
}
