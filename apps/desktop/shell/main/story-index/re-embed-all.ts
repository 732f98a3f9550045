import { setImmediate as nextTurn } from "node:timers/promises";
import type { ProjectDocument, ResolvedModel } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../database/connection";
import type { Logger } from "../logging/process-logger";
import type { ProjectRecord, ProjectRepository } from "../project-registry/project-repository";
import type { WorldStore } from "../world-store/world-store";
import { askOnce } from "./ask-once";
import type { AssetCardEntries } from "./asset-card-entries";
import type { ChapterChunks } from "./chapter-chunks";
import type { ChapterSummaryEntries } from "./chapter-summary-entries";
import type { LibraryAssetEntries } from "./library-asset-entries";
import { createProjectSnapshot } from "./project-snapshot";
import { isRenewable } from "./renewable-projects";
import type { SettingDocumentEntries } from "./setting-document-entries";
import { deleteVectors } from "./write-entry";

/** Deleted in one go: removing a vector takes a sixth of a millisecond. */
const PURGED_TOGETHER = 200;

export interface SweepOptions {
  /** Embeds anew even what has not changed: vectors of another model are of no use. */
  force?: boolean;
}

export interface ReEmbedAllNeeds {
  database: StoryDatabase;
  projectRepository: Pick<ProjectRepository, "getProjectById">;
  libraryAssetEntries: Pick<LibraryAssetEntries, "reindexAll">;
  assetCardEntries: Pick<AssetCardEntries, "reindexAssetCards">;
  settingDocumentEntries: Pick<SettingDocumentEntries, "reindexAllSettingMd">;
  chapterChunks: Pick<ChapterChunks, "rebuildChapterChunks">;
  chapterSummaryEntries: Pick<ChapterSummaryEntries, "reindexChapterSummaryEntry">;
  worldStore: Pick<WorldStore, "listEpisodeStoryTimeWindows">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  loadProject: (projectDir: string) => ProjectDocument | null;
  log: Logger;
}

interface Renewal {
  name: string;
  failed?: string;
  /** Answers what the log says of it. */
  run(project: ProjectRecord): Promise<object>;
}

/**
 * Makes the vectors of all projects anew, one index of one project at a time, so that the provider sees no burst. Never
 * fails: what could not be renewed still waits at the next start.
 */
export function createReEmbedAll(needs: ReEmbedAllNeeds) {
  const { database, projectRepository, log } = needs;

  const purgeGhost = async (projectId: string) => {
    let purged = 0;
    for (;;) {
      const removed = purgeSome(database, projectId);
      if (removed === 0) break;
      purged += removed;
      await nextTurn();
    }
    log.info({ projectId, purged }, "tessary reindexAll: ghost project rows purged (no registry entry) - continuing");
  };

  return async ({ force = true }: SweepOptions = {}): Promise<void> => {
    let projectIds: string[];
    try {
      projectIds = indexedProjects(database);
    } catch (err) {
      log.warn({ err }, "tessary reindexAll: cannot enumerate projects — skipping (nothing to reindex)");
      return;
    }
    for (const projectId of projectIds) {
      const project = projectRepository.getProjectById(projectId);
      if (!project?.path) {
        await purgeGhost(projectId).catch((err) =>
          log.warn({ projectId, err }, "tessary reindexAll: ghost purge failed - skipping project"),
        );
        continue;
      }
      // Their entries stay for the day when the project comes back.
      if (!isRenewable(project)) continue;
      log.info({ projectId }, "tessary reindexAll: starting (embedding model changed)");
      for (const { name, failed = "failed after embedding-model change - continuing", run } of renewals(needs, force)) {
        try {
          log.info({ projectId, ...(await run(project)) }, `${name}: done (embedding model changed)`);
        } catch (err) {
          log.warn({ projectId, err }, `${name}: ${failed}`);
        }
      }
    }
  };
}

function renewals(needs: ReEmbedAllNeeds, force: boolean): readonly Renewal[] {
  const { libraryAssetEntries, assetCardEntries, settingDocumentEntries, chapterChunks } = needs;
  return [
    {
      name: "tessary reindexAll",
      failed: "per-project reindex failed - continuing",
      run: ({ projectId }) => libraryAssetEntries.reindexAll(projectId, { force }),
    },
    {
      name: "asset_cards reindex",
      run: ({ path }) => assetCardEntries.reindexAssetCards(path, { force }),
    },
    {
      name: "setting_md reindex",
      run: ({ path }) => settingDocumentEntries.reindexAllSettingMd(path, { force }),
    },
    {
      name: "chapter chunk reindex",
      run: ({ projectId, path }) => chapterChunks.rebuildChapterChunks(projectId, path, { force }),
    },
    {
      name: "chapter_summary reindex",
      failed: "cannot enumerate summaries - continuing with next project",
      run: (project) => renewSummaries(needs, project),
    },
  ];
}

/** Unforced, as each of them brings its chapter in line, whose passages have just been embedded. */
async function renewSummaries(needs: ReEmbedAllNeeds, { projectId, path }: ProjectRecord) {
  const { chapterSummaryEntries, worldStore, resolveEmbeddingModel, loadProject, log } = needs;
  const options = {
    renewing: true,
    resolveModel: askOnce(resolveEmbeddingModel),
    snapshot: createProjectSnapshot(path, loadProject),
  };
  let reindexed = 0;
  // Of the listings of all summaries, this one does not read them whole.
  for (const { episodeId } of worldStore.listEpisodeStoryTimeWindows(projectId)) {
    await nextTurn();
    try {
      await chapterSummaryEntries.reindexChapterSummaryEntry(projectId, path, episodeId, options);
      reindexed++;
    } catch (err) {
      log.warn(
        { projectId, episodeId, err },
        "chapter_summary reindex: failed after embedding-model change - continuing",
      );
    }
  }
  return { reindexed };
}

function indexedProjects({ getDb }: StoryDatabase): string[] {
  return getDb().prepare<[], string>("SELECT DISTINCT project_id FROM tessary_entry").pluck().all();
}

/** Entries go with their vectors. Answers how many went. */
function purgeSome(database: StoryDatabase, projectId: string): number {
  return database.transaction((db) => {
    const entryIds = db
      .prepare<[string, number], string>("SELECT entry_id FROM tessary_entry WHERE project_id = ? LIMIT ?")
      .pluck()
      .all(projectId, PURGED_TOGETHER);
    if (database.isSqliteVecAvailable()) deleteVectors(db, entryIds);
    const remove = db.prepare("DELETE FROM tessary_entry WHERE entry_id = ?");
    for (const entryId of entryIds) remove.run(entryId);
    return entryIds.length;
  });
}
