import type { ResolvedModel } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteVectors } from "../../ground/database/delete-vectors";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectRecord, ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { ChapterChunks } from "./chapter-chunks";
import type { ChapterSummaryEntries } from "./chapter-summary-entries";
import { inPortions } from "./in-portions";
import type { LibraryAssetEntries } from "./library-asset-entries";
import { isRenewable, RENEWED_ENTRIES } from "./renewable-projects";
import type { AssetCardEntries } from "./setting-card-entries";
import type { SettingDocumentEntries } from "./setting-document-entries";
import { deleteEntries } from "./write-entry";

/**
 * The projects to renew, and of each whether even what has not changed is embedded anew: vectors of another model are of
 * no use.
 */
export type RenewedProjects = ReadonlyMap<string, { force: boolean }>;

export interface ReEmbedAllNeeds {
  database: StoryDatabase;
  projectRepository: Pick<ProjectRepository, "getProjectById">;
  libraryAssetEntries: Pick<LibraryAssetEntries, "reindexAll">;
  assetCardEntries: Pick<AssetCardEntries, "reindexAssetCards">;
  settingDocumentEntries: Pick<SettingDocumentEntries, "reindexAllSettingMd">;
  chapterChunks: Pick<ChapterChunks, "rebuildChapterChunks">;
  chapterSummaryEntries: Pick<ChapterSummaryEntries, "renewChapterSummaryEntries">;
  renewProjectMaterials: RenewProjectMaterials;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  log: Logger;
}

/** Answers how many materials were written. */
export type RenewProjectMaterials = (projectId: string, options: { force: boolean }) => Promise<number>;

interface Renewal {
  name: string;
  failed?: string;
  /** Answers what the log says of it, or nothing when there was nothing to do. */
  run(project: ProjectRecord): Promise<object | undefined>;
}

/**
 * Makes the vectors of all projects anew, or of those given, one index of one project at a time, so that the provider sees no burst. Never
 * fails: what could not be renewed still waits at the next start.
 */
export function createReEmbedAll(needs: ReEmbedAllNeeds) {
  const { database, projectRepository, resolveEmbeddingModel, log } = needs;

  const purgeGhost = async (projectId: string) => {
    const entryIds = selectEntries(database, "project_id = ?", projectId);
    await inPortions(database, entryIds, (db, portion) => deleteEntries(db, portion, database.isSqliteVecAvailable()));
    log.info(
      { projectId, purged: entryIds.length },
      "tessary reindexAll: ghost project rows purged (no registry entry) - continuing",
    );
  };

  /**
   * Entries that could not be renewed, such as the cards of a project without its document. Their vectors fit no search any
   * more, and would hold the project to its former model.
   */
  const forgetFormerModel = async (projectId: string) => {
    const model = resolveEmbeddingModel();
    if (!model) return;
    const { modelId } = model;
    // Unlike "<>", these find their way through the index of the models.
    const condition = `project_id = ? AND (model < ? OR model > ?) AND (${RENEWED_ENTRIES} OR source_kind = 'material')`;
    const left = selectEntries(database, condition, projectId, modelId, modelId);
    await inPortions(database, left, (db, portion) => {
      if (database.isSqliteVecAvailable()) deleteVectors(db, portion);
      const forget = db.prepare(
        "UPDATE tessary_entry SET content_hash = NULL, model = NULL, dim = NULL WHERE entry_id = ?",
      );
      for (const entryId of portion) forget.run(entryId);
    });
  };

  return async (renewed?: RenewedProjects): Promise<void> => {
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
      if (renewed && !renewed.has(projectId)) continue;
      const force = renewed?.get(projectId)?.force ?? true;
      log.info({ projectId }, "tessary reindexAll: starting (embedding model changed)");
      for (const { name, failed = "failed after embedding-model change - continuing", run } of renewals(needs, force)) {
        try {
          const outcome = await run(project);
          if (outcome) log.info({ projectId, ...outcome }, `${name}: done (embedding model changed)`);
        } catch (err) {
          log.warn({ projectId, err }, `${name}: ${failed}`);
        }
      }
      if (!force) continue;
      await forgetFormerModel(projectId).catch((err) =>
        log.warn({ projectId, err }, "tessary reindexAll: vectors of the former model stay - continuing"),
      );
    }
  };
}

function renewals(needs: ReEmbedAllNeeds, force: boolean): readonly Renewal[] {
  const { libraryAssetEntries, assetCardEntries, settingDocumentEntries, chapterChunks, chapterSummaryEntries } = needs;
  const { renewProjectMaterials } = needs;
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
      async run({ projectId, path }) {
        const renewed = await chapterSummaryEntries.renewChapterSummaryEntries(projectId, path);
        return renewed.reindexed > 0 ? renewed : undefined;
      },
    },
    {
      name: "material reindex",
      async run({ projectId }) {
        const reindexed = await renewProjectMaterials(projectId, { force });
        return reindexed > 0 ? { reindexed } : undefined;
      },
    },
  ];
}

function indexedProjects({ getDb }: StoryDatabase): string[] {
  return getDb().prepare<[], string>("SELECT DISTINCT project_id FROM tessary_entry").pluck().all();
}

function selectEntries({ getDb }: StoryDatabase, condition: string, ...values: string[]): string[] {
  return getDb()
    .prepare<string[], string>(`SELECT entry_id FROM tessary_entry WHERE ${condition}`)
    .pluck()
    .all(...values);
}
