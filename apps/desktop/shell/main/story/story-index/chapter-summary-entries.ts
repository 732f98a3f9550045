/*
 * Keeps one searchable entry for each episode that has a chapter summary with something to say. A
 * summary is read from the world store, turned into labelled lines, hashed together with its place
 * and compared with the stored entry; only a difference, another model or force leads to a write.
 * After a write the passages of the same chapter are indexed again, because they carry the
 * synopsis too. A missing or empty summary removes the entry instead. The renewal of a whole
 * project sends each episode down this same path with a shared snapshot and model lookup, and
 * clears entries whose episode is no longer listed.
 */
import { type ChapterStateSummary, chapterLabel, type ResolvedModel } from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import { chapterSummaryEntryId, episodeOfSummaryEntry } from "../../ground/database/entry-ids";
import type { Logger } from "../../ground/logging/process-logger";
import type { WorldStore } from "../world-state/world-store";
import { askOnce } from "./ask-once";
import { type ChapterChunks, type ChapterReindexOptions, truncateSynopsisForSummary } from "./chapter-chunks";
import type { EmbeddingWarnings } from "./embed-texts";
import type { EmbeddingCalls } from "./embedding-calls";
import { type IndexRunResult, runIndex } from "./index-run";
import { createProjectSnapshot, type LoadProject } from "./project-snapshot";
import type { EntryWriter } from "./write-entry";

const CHAPTER_SUMMARY_SOURCE_KIND = "chapter_summary";

const SUMMARY_EMBEDDING: EmbeddingCalls = { taskType: "chapter-summary-embed", timeoutMs: 60_000, textsPerCall: 1 };

const WARNINGS: EmbeddingWarnings = {
  otherModel: "chapter summary reindex: model mismatch (prevailing vs resolved) - FTS-only",
  // The kind can be ignored, as a summary entry has a body vector and no other.
  refusedVector: () => "chapter summary reindex: embedding dim mismatch - FTS-only",
  failedCall: "chapter summary reindex: embed failed - FTS-only",
};

interface SummaryReindexOptions extends ChapterReindexOptions {
  /** All vectors of the project are being renewed: the stored ones do not say which model to keep to. */
  renewing?: boolean;
}

export interface ChapterSummaryEntriesNeeds {
  writer: EntryWriter;
  chapterChunks: Pick<ChapterChunks, "reindexChapter">;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  loadProject: LoadProject;
  worldStore: Pick<WorldStore, "listChapterSummaries" | "listEpisodeStoryTimeWindows">;
  log: Logger;
}

export type ChapterSummaryEntries = ReturnType<typeof createChapterSummaryEntries>;

/** Lets a chapter be found by what it leaves behind: its cast, its open promises, what is due in the next one. */
export function createChapterSummaryEntries(needs: ChapterSummaryEntriesNeeds) {
  const { writer, chapterChunks, resolveEmbeddingModel, loadProject, worldStore, log } = needs;

  const deleteChapterSummaryEntry = (projectId: string, episodeId: string): void => {
    const entryId = chapterSummaryEntryId(projectId, episodeId);
    // An id may be held by a row from another source, which must survive. Where no row exists the
    // kind is undefined and the deletion still goes to the writer.
    const sourceKind = writer.readStoredEntry(projectId, entryId)?.sourceKind;
    if (sourceKind !== undefined && sourceKind !== CHAPTER_SUMMARY_SOURCE_KIND) {
      log.warn(
        { entryId, projectId, sourceKind },
        "chapter summary reindex: entry_id collides with a non-chapter_summary row - skipping delete",
      );
      return;
    }
    writer.deleteIndexEntry(projectId, entryId);
  };

  const readSummary = (projectId: string, episodeId: string) =>
    worldStore.listChapterSummaries(projectId, { episodeIds: [episodeId] })[0];

  const reindexChapterSummaryEntry = async (
    projectId: string,
    projectDir: string,
    episodeId: string,
    options: SummaryReindexOptions = {},
  ): Promise<void> => {
    const { force, renewing, resolveModel = resolveEmbeddingModel } = options;
    const stored = readSummary(projectId, episodeId);
    const bodyText = stored ? buildChapterSummaryBodyText(stored.summary) : "";
    // A summary whose synopsis and lists are all empty counts as none. The return also leaves the
    // chapter's passages as they are.
    if (!stored || bodyText.trim() === "") {
      deleteChapterSummaryEntry(projectId, episodeId);
      return;
    }

    const { episodeIndex, summary } = stored;
    const id = chapterSummaryEntryId(projectId, episodeId);
    // A run over many episodes passes its snapshot in, while a single call makes its own.
    const snapshot = options.snapshot ?? createProjectSnapshot(projectDir, loadProject);
    const chapterId = await snapshot.chapterOfEpisode(episodeId);
    // Index 0 gives 第1章. Without an index the id stands in, followed by a blank, so that ep-1 is
    // named "ep-1 摘要". Either is used only if no chapter belongs to the episode.
    const place = episodeIndex === null ? `${episodeId} ` : `第${episodeIndex + 1}章`;
    const label = chapterId === undefined ? place : chapterLabel(chapterId);
    // The label joins the hash only where it differs from the place, so an entry labelled 第1章 at
    // index 0 hashes as if it had no label. Any other label must count, since it changes the
    // entry's name while the body stays the same.
    const hash = hashOf({ index: episodeIndex, body: bodyText, ...(label !== place && { label }) });
    const entry = writer.readStoredEntry(projectId, id);
    const model = resolveModel();
    // An entry stored without a model counts as being of the current one, and so does everything
    // when no model is resolved. Neither case forces a write by itself.
    const isOfOtherModel = model !== undefined && (entry?.model ?? model.modelId) !== model.modelId;
    // Leaving here skips the passages below as well.
    if (!force && !isOfOtherModel && entry?.contentHash === hash) return;
    // The full body is what gets embedded, while the shortened synopsis is kept beside it as the
    // summary.
    await writer.writeIndexEntry(
      {
        projectId,
        id,
        sourceKind: CHAPTER_SUMMARY_SOURCE_KIND,
        type: CHAPTER_SUMMARY_SOURCE_KIND,
        name: `${label}摘要`,
        bodyText,
        summary: { text: truncateSynopsisForSummary(summary.synopsis) },
        hash,
        vectorTexts: [{ kind: "body", text: bodyText }],
      },
      {
        calls: SUMMARY_EMBEDDING,
        warnings: WARNINGS,
        logFields: { projectId, episodeId },
        force: force || isOfOtherModel || renewing,
        // Hands on the model that was compared above, so that the decision to rewrite and the
        // embedding cannot rest on two different answers.
        resolveModel: () => model,
        // Reads the store again at each call, because the summary may have been removed since it
        // was read at the start.
        stillExists: () => readSummary(projectId, episodeId) !== undefined,
      },
    );

    // The entry is already written at this point. A failure with the passages is therefore logged
    // and does not reject the call.
    try {
      if (chapterId === undefined) return;
      await chapterChunks.reindexChapter(projectId, projectDir, chapterId, { force, resolveModel, snapshot });
    } catch (err) {
      log.warn(
        { err, projectId, episodeId },
        "chapter summary reindex: synopsis-linked chunk reindex failed - watcher/backfill will reconcile",
      );
    }
  };

  return {
    deleteChapterSummaryEntry,

    /** Also brings the chapter's passages in line, since they are found by its synopsis. */
    reindexChapterSummaryEntry: (
      projectId: string,
      projectDir: string,
      episodeId: string,
      options: ChapterReindexOptions = {},
    ) => reindexChapterSummaryEntry(projectId, projectDir, episodeId, options),

    /** Embeds those of another model anew. Their chapters' passages are renewed before. */
    renewChapterSummaryEntries(projectId: string, projectDir: string): Promise<IndexRunResult> {
      // Force is left unset on purpose of the check by hash: entries that match in hash and model
      // are still passed over, and renewing counts only for those that get written.
      const options = {
        renewing: true,
        resolveModel: askOnce(resolveEmbeddingModel),
        snapshot: createProjectSnapshot(projectDir, loadProject),
      };
      return runIndex({
        folder: projectDir,
        // Of the listings of all summaries, this one does not read them whole.
        items: worldStore.listEpisodeStoryTimeWindows(projectId).map(({ episodeId }) => ({
          id: episodeId,
          async write() {
            await reindexChapterSummaryEntry(projectId, projectDir, episodeId, options);
            return true;
          },
        })),
        // Entry ids are turned back into episode ids, so that they can be compared with the ids of
        // the items and handed to the deletion.
        listIndexed: () =>
          writer
            .listStoredIds(projectId, CHAPTER_SUMMARY_SOURCE_KIND)
            .map((entryId) => episodeOfSummaryEntry(projectId, entryId)),
        removeOrphan: (episodeId) => deleteChapterSummaryEntry(projectId, episodeId),
        warnings: {
          unlisted: "chapter_summary reindex: cannot enumerate indexed summaries - skipping orphan cleanup",
          orphanStays: "chapter_summary reindex: orphan delete failed - continuing",
          itemFailed: "chapter_summary reindex: failed after embedding-model change - continuing",
        },
        logFields: (episodeId) => ({ projectId, episodeId }),
        log,
      });
    },
  };
}

/** From here on a summary lists what the story owes its reader, whether or not the chapter speaks of it. */
export const OPEN_PROMISES = "未决承诺：";

/** Only what the chapter has something to say about. */
export function buildChapterSummaryBodyText(summary: ChapterStateSummary): string {
  const { synopsis, characterEndStates, relationshipChanges, foreshadowChanges, newEntities } = summary;
  // An empty name falls back to the subjectId too, not just a missing one.
  const nameOf = ({ name, subjectId }: { name?: string; subjectId: string }) => name || subjectId;
  const titleOf = ({ title }: { title: string }) => title;
  // The order here is the order of the lines, and the open promises have to stay behind what the
  // chapter itself tells. A relationship change with wording reads 沈砚：和好, one without it
  // 沈砚/relations/阿蘅.
  const lists = [
    { label: "出场角色：", items: characterEndStates.map(nameOf), separator: "、" },
    {
      label: "关系变化：",
      items: relationshipChanges.map(({ subjectId, path, summary: change }) =>
        change?.trim() ? `${subjectId}：${change.trim()}` : `${subjectId}${path}`,
      ),
      separator: "；",
    },
    {
      label: "伏笔进展：",
      items: foreshadowChanges.map(({ title, stageChange: { from, to } }) => `${title}（${from}→${to}）`),
      separator: "；",
    },
    { label: "新登场：", items: newEntities.map((entity) => `${nameOf(entity)}（${entity.type}）`), separator: "、" },
    { label: OPEN_PROMISES, items: summary.openPromises.map(titleOf), separator: "、" },
    { label: "下章回收：", items: summary.nextChapterPayoffs.map(titleOf), separator: "、" },
  ];
  // An empty list becomes an empty string and is dropped below together with a blank synopsis. Two
  // open promises alone give the single line 未决承诺：断桥、旧灯, and a summary without any content gives
  // "", which has its entry deleted.
  const lines = lists.map(({ label, items, separator }) => (items.length > 0 ? label + items.join(separator) : ""));
  return [synopsis?.trim(), ...lines].filter(Boolean).join("\n");
}
