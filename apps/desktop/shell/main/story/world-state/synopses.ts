import type { ChapterStateSummary } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";

/** What a summary says that tells of an earlier text, itself or in its synopsis. */
export const MENTION_SYNOPSIS_STALE_NOTE = "正文已修订：梗概与出场申报基于修订前版本";

/**
 * What the writer said of each chapter in a sentence or two. It belongs to the text, and outlives the chapter's summary,
 * which is forgotten whenever the world state before it changes.
 */
export function createSynopses({ getDb }: Pick<StoryDatabase, "getDb">) {
  return {
    writeSynopsis(projectId: string, episodeId: string, synopsis: string): void {
      getDb()
        .prepare(
          `INSERT INTO tessary_chapter_synopsis (project_id, episode_id, synopsis) VALUES (?, ?, ?)
           ON CONFLICT (project_id, episode_id) DO UPDATE SET synopsis = excluded.synopsis, outdated = 0`,
        )
        .run(projectId, episodeId, synopsis);
    },

    /** Answers false for a chapter without a synopsis. */
    markSynopsisOutdated: (projectId: string, episodeId: string): boolean =>
      getDb()
        .prepare("UPDATE tessary_chapter_synopsis SET outdated = 1 WHERE project_id = ? AND episode_id = ?")
        .run(projectId, episodeId).changes > 0,

    readSynopsis: (projectId: string, episodeId: string): string | undefined =>
      getDb()
        .prepare<[string, string], string>(
          "SELECT synopsis FROM tessary_chapter_synopsis WHERE project_id = ? AND episode_id = ?",
        )
        .pluck()
        .get(projectId, episodeId),

    /** By episode. One that tells of a former text says so. */
    listSynopses: (projectId: string): ReadonlyMap<string, string> =>
      new Map(
        getDb()
          .prepare<[string], [string, string]>(
            `SELECT episode_id, iif(outdated = 1, '（改写以前）', '') || synopsis
             FROM tessary_chapter_synopsis WHERE project_id = ?`,
          )
          .raw()
          .all(projectId),
      ),
  };
}

export function withSynopsis(
  summary: ChapterStateSummary,
  synopsis: string | null,
  isOutdated: boolean,
): ChapterStateSummary {
  if (synopsis === null) return summary;
  const { degradedNote = "" } = summary;
  if (!isOutdated || degradedNote.includes(MENTION_SYNOPSIS_STALE_NOTE)) return { ...summary, synopsis };
  const notes = [degradedNote, MENTION_SYNOPSIS_STALE_NOTE].filter(Boolean);
  return { ...summary, synopsis, degradedNote: notes.join("；") };
}
