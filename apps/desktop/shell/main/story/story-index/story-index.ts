/*
 * Assembles the story index: several kinds of entries that share one writer, one vector table and
 * one sweep gate, offered to callers as a single object. An entry goes from its index through the
 * writer, which stores its words and, when it can, its vectors. All vectors are renewed along two
 * paths: the start-up check, which first measures whether they still fit the model, and the saving
 * of another model, which starts a sweep in the background. Both run behind the same gate, which
 * must be asked before it is entered.
 */
import type { ModelRef, ResolvedModel } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { WorldStore } from "../world-state/world-store";
import { type ChapterChunksNeeds, createChapterChunks } from "./chapter-chunks";
import { createChapterSummaryEntries } from "./chapter-summary-entries";
import { createLaterEmbedding } from "./embed-later";
import { defaultEmbed, type Embed } from "./embedding-calls";
import { createLibraryAssetEntries } from "./library-asset-entries";
import { createProjectSnapshot, type LoadProject } from "./project-snapshot";
import { createReEmbedAll, type RenewProjectMaterials } from "./re-embed-all";
import { createAssetCardEntries } from "./setting-card-entries";
import { createSettingDocumentEntries } from "./setting-document-entries";
import { DIM_PROBE_TEXT, PROBE_EMBEDDING, reconcileEmbeddingIndexOnStartup } from "./start-up-reconcile";
import { createSweepGate } from "./sweep-gate";
import { createEntryVectorTable } from "./vector-table";
import { createEntryWriter } from "./write-entry";

export interface StoryIndexNeeds {
  database: StoryDatabase;
  projectRepository: Pick<ProjectRepository, "getProject" | "getProjectById" | "listProjects">;
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  worldStore: Pick<
    WorldStore,
    | "listChapterSummaries"
    | "listEpisodeStoryTimeWindows"
    | "readSynopsis"
    | "mergeSubjectsOfCards"
    | "backfillWorldSliceEpisodeIds"
  >;
  textThreads: Pick<TextThreads, "answers">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  resolveSummaryModel: () => Promise<ResolvedModel | undefined>;
  log: Logger;
  embed?: Embed;
  onOtherText?: ChapterChunksNeeds["onOtherText"];
  /** The craft's vectors are from the same model. They follow those of the stories. */
  renewCraftVectors?: () => Promise<void>;
  renewProjectMaterials?: RenewProjectMaterials;
}

export type StoryIndex = ReturnType<typeof createStoryIndex>;

/**
 * What the story search finds: by words as soon as an entry is written, and by meaning once it has its vectors. Without
 * the vector extension or an embedding model everything here works by words alone.
 */
export function createStoryIndex(given: StoryIndexNeeds) {
  const { projectDocuments, log, resolveEmbeddingModel, renewCraftVectors = async () => undefined } = given;
  const loadProject: LoadProject = async (projectDir) => {
    await projectDocuments.readAhead(projectDir);
    return projectDocuments.loadProject(projectDir);
  };
  // Wrapped in an arrow because `reconcile` is declared further down; naming it directly here
  // would throw before the index is built.
  const laterEmbedding = createLaterEmbedding(() => reconcile(), log);
  // Order matters: `given` follows the two defaults so that a caller's own functions win, and
  // `loadProject` comes last so that every index loads through the read-ahead above.
  const needs = { embed: defaultEmbed, renewProjectMaterials: async () => 0, ...given, ...laterEmbedding, loadProject };
  // One writer for all the indexes, since it holds the queues that make writes of the same entry
  // follow each other. With a second writer, a slow older text could replace a newer one.
  const writer = createEntryWriter(needs);
  const vectorTable = createEntryVectorTable(needs);
  const chapterChunks = createChapterChunks({ ...needs, writer });
  // Takes the chapter chunks themselves, so these have to be made first.
  const chapterSummaryEntries = createChapterSummaryEntries({ ...needs, writer, chapterChunks });
  const libraryAssetEntries = createLibraryAssetEntries({ ...needs, writer, vectorTable });
  const assetCardEntries = createAssetCardEntries({ ...needs, writer, vectorTable });
  const settingDocumentEntries = createSettingDocumentEntries({ ...needs, writer, vectorTable });
  // The gate is a plain flag, not a count: of two overlapping runs, the first to end would open it
  // for everyone. Hence each run below asks `isEmbeddingSweepInflight` first, with no await
  // between the question and the run.
  const sweepGate = createSweepGate();
  const reindexAllForChangedModel = createReEmbedAll({
    ...needs,
    libraryAssetEntries,
    assetCardEntries,
    settingDocumentEntries,
    chapterChunks,
    chapterSummaryEntries,
  });

  const reconcile = () =>
    reconcileEmbeddingIndexOnStartup({ ...needs, vectorTable, sweepGate, reindexAllForChangedModel });

  /** Not every index measures the model, and vectors of another length would all be refused. */
  const fitVectorTable = async () => {
    // Without a model there is nothing to measure, and the table keeps its length.
    const model = resolveEmbeddingModel();
    if (model) await vectorTable.fitToModel(model, [DIM_PROBE_TEXT], PROBE_EMBEDDING);
  };

  return {
    ...libraryAssetEntries,
    ...assetCardEntries,
    ...settingDocumentEntries,
    ...chapterChunks,
    ...chapterSummaryEntries,
    isEmbeddingSweepInflight: sweepGate.isEmbeddingSweepInflight,

    /** For a caller that goes through several chapters. */
    takeProjectSnapshot: (projectDir: string) => createProjectSnapshot(projectDir, loadProject),

    async reconcileEmbeddingIndexOnStartup(): Promise<void> {
      await reconcile();
      // The craft's vectors are renewed even when the stories needed nothing. Another sweep may
      // have begun during the await above, so the gate is asked again here.
      if (!sweepGate.isEmbeddingSweepInflight()) await sweepGate.runWithEmbeddingSweepGate(renewCraftVectors);
    },

    /** Makes all vectors anew when the author has chosen another embedding model. Whoever saves does not wait for it. */
    embeddingModelSaved(before: ModelRef | undefined, after: ModelRef | undefined): void {
      // Choosing a first model or removing the last one counts as a change too, since one side is
      // then undefined.
      if (!embeddingModelChanged(before, after)) return;
      if (sweepGate.isEmbeddingSweepInflight()) {
        log.warn("tessary reindexAll: sweep already in flight - deferring model-swap rebuild to next launch reconcile");
        return;
      }
      const sweep = sweepGate.runWithEmbeddingSweepGate(async () => {
        // The table is fitted before anything is embedded. A failed measurement is only logged, so
        // the sweep still goes on with the table as it was.
        await fitVectorTable().catch((err) => log.warn({ err }, "tessary reindexAll: dim probe failed - continuing"));
        await reindexAllForChangedModel();
        await renewCraftVectors();
      });
      // Nobody awaits the sweep, so its errors must end here; otherwise they would surface as an
      // unhandled rejection.
      sweep.catch((err) => log.warn({ err }, "tessary reindexAll: unexpected failure after embedding-model change"));
    },
  };
}

/** The same model behind another key may come from another provider, whose vectors differ. */
export function embeddingModelChanged(before: ModelRef | undefined, after: ModelRef | undefined): boolean {
  // The same modelId under keys "a" and "b" answers true; two undefined sides answer false.
  return before?.keyId !== after?.keyId || before?.modelId !== after?.modelId;
}
