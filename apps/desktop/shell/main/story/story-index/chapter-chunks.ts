import { existsSync } from "node:fs";
import { resolve } from "node:path";
import {
  buildChunkIndexText,
  type ChapterChunk,
  chapterLabel,
  characterBoundary,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import type { Database } from "better-sqlite3";
import type { StoryDatabase } from "../../ground/database/connection";
import { deleteVectors } from "../../ground/database/delete-vectors";
import { chapterChunkEntryId } from "../../ground/database/entry-ids";
import { plainId, storedIdsIn } from "../../ground/database/stored-ids";
import type { Logger } from "../../ground/logging/process-logger";
import { LONG_FILE_BYTES } from "../../ground/text-thread/shared-text";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createWorkQueues } from "../../ground/work-queues";
import type { WorldStore } from "../world-state/world-store";
import { askOnce } from "./ask-once";
import { chapterPassagesJob } from "./chapter-passages-job";
import { listChapterIds, readChapterFile } from "./chapter-source";
import type { EmbeddedTexts, EmbeddingWarnings } from "./embed-texts";
import type { EmbeddingCalls, ReindexOptions } from "./embedding-calls";
import { inPortions } from "./in-portions";
import { type IndexRunResult, runIndex } from "./index-run";
import { createProjectSnapshot, type LoadProject, type ProjectSnapshot } from "./project-snapshot";
import { deleteEntries, type EntryToStore, type EntryWriter, type IndexEntry, storeEntries } from "./write-entry";

const CHAPTER_SOURCE_KIND = "chapter";

/** The longest synopsis that is shown beside a search result. */
const SHOWN_SYNOPSIS_CHARS = 160;

/** A file may hold a whole novel, whose chunks are far more than a provider takes at once. */
const CHUNK_EMBEDDING: EmbeddingCalls = { taskType: "chapter-chunk-embed", timeoutMs: 60_000, textsPerCall: 32 };

const WARNINGS: EmbeddingWarnings = {
  otherModel: "chapter chunk reindex: model mismatch (prevailing vs resolved) - FTS-only; run rebuild to migrate",
  refusedVector: () => "chapter chunk reindex: embedding count/dim mismatch - FTS-only",
  failedCall: "chapter chunk reindex: embed failed - FTS-only",
};

export interface ChapterReindexOptions extends ReindexOptions {
  /** The project's document, when the caller goes through many chapters. */
  snapshot?: ProjectSnapshot;
}

export interface ChapterReindex {
  outcome: "missing" | "empty" | "hash-skip" | "written";
  chunkCount: number;
}

export interface ChapterChunksNeeds {
  database: StoryDatabase;
  writer: EntryWriter;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  loadProject: LoadProject;
  worldStore: Pick<WorldStore, "readSynopsis">;
  textThreads: Pick<TextThreads, "answers">;
  /** Hears of chapters that hold another text than when they were last indexed, also when that was before this start. */
  onOtherText?: (projectDir: string, chapterId: string) => Promise<void>;
  log: Logger;
}

export type ChapterChunks = ReturnType<typeof createChapterChunks>;

/** Makes the manuscript searchable, passage by passage. */
export function createChapterChunks(needs: ChapterChunksNeeds) {
  const { database, writer, resolveEmbeddingModel, loadProject, worldStore, textThreads, onOtherText, log } = needs;
  const inflightRebuilds = createWorkQueues();
  const inflightChapters = createWorkQueues();

  /**
   * At once, unless the file holds a whole novel. Its first passage is stored last: until then the passages do not belong
   * together, and a reindex after a crash begins anew.
   */
  const replaceChunks = async (
    projectId: string,
    chapterId: string,
    entries: readonly IndexEntry[],
    embedded?: EmbeddedTexts,
  ): Promise<void> => {
    const hasVectors = database.isSqliteVecAvailable();
    const passages = entries.map((entry, at) => ({ entry, vector: embedded?.vectors[at] }));
    const ids = new Set(entries.map(({ id }) => id));
    const gone = storedChunks(database.getDb(), projectId, chapterId).filter(({ id }) => !ids.has(id));
    const changes = [...passages.slice(1).reverse(), ...gone, ...passages.slice(0, 1)];
    await inPortions(database, changes, (db, portion) => {
      const storedIdOf = storedIdsIn(db, "tessary_entry", projectId);
      const removed = portion.flatMap((change) => ("entryId" in change ? [change.entryId] : []));
      deleteEntries(db, removed, hasVectors);
      const stored = portion.flatMap((change): EntryToStore[] => {
        if (!("entry" in change)) return [];
        const { entry, vector } = change;
        return [{ entryId: storedIdOf(entry.id), entry, vectors: vector && [vector] }];
      });
      const storedIds = stored.map(({ entryId }) => entryId);
      if (hasVectors) deleteVectors(db, storedIds);
      storeEntries(db, stored, embedded?.modelId);
    });
  };

  const deleteChapterChunkRows = (projectId: string, chapterId: string) => replaceChunks(projectId, chapterId, []);

  const runReindexChapter = async (
    projectId: string,
    projectDir: string,
    chapterId: string,
    options: ChapterReindexOptions,
  ): Promise<ChapterReindex> => {
    const { force, resolveModel = resolveEmbeddingModel } = options;
    const snapshot = options.snapshot ?? createProjectSnapshot(projectDir, loadProject);
    const { episodeId, episodeIndex } = await snapshot.resolveEpisodeMetaForChapter(chapterId);
    const bytes = await readChapterFile(projectDir, chapterId);
    if (!bytes) {
      // A project that is on its way to the trash has not lost its chapters.
      if (existsSync(projectDir)) await deleteChapterChunkRows(projectId, chapterId);
      return { outcome: "missing", chunkCount: 0 };
    }
    const synopsis = episodeId === undefined ? undefined : worldStore.readSynopsis(projectId, episodeId);
    const chapter = { chapterId, bytes, synopsis, chapterIndex: episodeIndex };
    const isLong = bytes.length > LONG_FILE_BYTES;
    let hash = "";
    const chunks: ChapterChunk[] = [];
    for await (const answer of isLong
      ? textThreads.answers(chapterPassagesJob, chapter)
      : chapterPassagesJob.answers(chapter)) {
      if ("chunks" in answer) {
        chunks.push(...answer.chunks);
        continue;
      }
      hash = answer.hash;
      const stored = storedChunks(database.getDb(), projectId, chapterId);
      const hasFirst = stored.some(({ id }) => id === chapterChunkEntryId(projectId, chapterId, 0));
      if (!force && hasFirst && !hasOtherChunks(database.getDb(), projectId, chapterId, hash)) {
        return { outcome: "hash-skip", chunkCount: stored.length };
      }
    }
    if (!force && isOtherText(database.getDb(), projectId, chapterId, chunks))
      await onOtherText?.(projectDir, chapterId);
    if (chunks.length === 0) {
      await deleteChapterChunkRows(projectId, chapterId);
      return { outcome: "empty", chunkCount: 0 };
    }
    const entries = chunks.map((chunk, position): IndexEntry => {
      const indexText = buildChunkIndexText(chunk.text, synopsis);
      const { charStart, charEnd, paraStart, paraEnd } = chunk;
      return {
        projectId,
        id: chapterChunkEntryId(projectId, chapterId, position),
        sourceKind: CHAPTER_SOURCE_KIND,
        type: CHAPTER_SOURCE_KIND,
        name: `${chapterLabel(chapterId)}·段${position + 1}`,
        bodyText: chunk.text,
        summary: { text: truncateSynopsisForSummary(synopsis) },
        passage: { chapterId, chapterIndex: episodeIndex, charStart, charEnd, paraStart, paraEnd, indexText },
        hash,
        vectorTexts: [{ kind: "chunk", text: indexText }],
      };
    });
    const embedded = await writer.embedTexts({
      projectId,
      texts: entries.flatMap(({ vectorTexts }) => vectorTexts),
      calls: CHUNK_EMBEDDING,
      warnings: WARNINGS,
      logFields: { projectId, chapterId },
      resolveModel,
      mayChangeModel: force,
    });
    await replaceChunks(projectId, chapterId, entries, embedded);
    return { outcome: "written", chunkCount: chunks.length };
  };

  /** One after another for each chapter: an older text whose vectors took long must not replace a newer one. */
  const reindexChapter = (
    projectId: string,
    projectDir: string,
    chapterId: string,
    options: ChapterReindexOptions = {},
  ) =>
    inflightChapters(`${projectId}:${chapterId}`, () => runReindexChapter(projectId, projectDir, chapterId, options));

  const runRebuildChapterChunks = async (
    projectId: string,
    projectDir: string,
    options: ChapterReindexOptions,
  ): Promise<IndexRunResult> => {
    const resolveModel = askOnce(options.resolveModel ?? resolveEmbeddingModel);
    const snapshot = options.snapshot ?? createProjectSnapshot(projectDir, loadProject);
    const reindex = async (chapterId: string, resolve: ChapterReindexOptions["resolveModel"]) => {
      const runOptions = { force: options.force, resolveModel: resolve, snapshot };
      return (await reindexChapter(projectId, projectDir, chapterId, runOptions)).outcome === "written";
    };
    // The vectors of a long novel can take an hour, and until then all of it is found by its words.
    const wordsFirst = !options.force && database.isSqliteVecAvailable() && resolveModel() !== undefined;
    return runIndex({
      folder: projectDir,
      items: listChapterIds(projectDir).map((chapterId) => ({
        id: chapterId,
        write: () => reindex(chapterId, wordsFirst ? () => undefined : resolveModel),
        complete: wordsFirst ? () => reindex(chapterId, resolveModel) : undefined,
      })),
      listIndexed: () => indexedChapterIds(database.getDb(), projectId),
      removeOrphan: (chapterId) => deleteChapterChunkRows(projectId, chapterId),
      warnings: {
        unlisted: "chapter chunk rebuild: cannot enumerate indexed chapters - skipping orphan cleanup",
        orphanStays: "chapter chunk rebuild: orphan delete failed - continuing",
        itemFailed: "chapter chunk rebuild: per-chapter reindex failed - continuing",
      },
      logFields: (chapterId) => ({ projectId, chapterId }),
      log,
    });
  };

  return {
    deleteChapterChunkRows,
    reindexChapter,

    /** Rebuilds of one project run one after another, each with its own result. */
    rebuildChapterChunks(
      projectId: string,
      projectDir: string,
      options: ChapterReindexOptions = {},
    ): Promise<IndexRunResult> {
      const folder = resolve(projectDir);
      return inflightRebuilds(folder, () => runRebuildChapterChunks(projectId, folder, options));
    },
  };
}

/** What a search result shows of the chapter's synopsis. */
export function truncateSynopsisForSummary(synopsis: string | undefined): string | null {
  const text = synopsis?.trim();
  if (!text) return null;
  if (text.length <= SHOWN_SYNOPSIS_CHARS) return text;
  return `${text.slice(0, characterBoundary(text, SHOWN_SYNOPSIS_CHARS))}…`;
}

const CHUNKS_OF_CHAPTER = `project_id = ? AND chapter_id = ? AND source_kind = '${CHAPTER_SOURCE_KIND}'`;

/** An index of the database holds all of it. */
function storedChunks(db: Database, projectId: string, chapterId: string) {
  return db
    .prepare<[string, string], { entryId: string; id: string }>(
      `SELECT entry_id AS entryId, ${plainId("entry_id")} AS id FROM tessary_entry WHERE ${CHUNKS_OF_CHAPTER}`,
    )
    .all(projectId, chapterId);
}

/** Whether any was made of something else. */
function hasOtherChunks(db: Database, projectId: string, chapterId: string, hash: string): boolean {
  return (
    db
      .prepare<[string, string, string]>(
        `SELECT 1 FROM tessary_entry WHERE ${CHUNKS_OF_CHAPTER} AND content_hash IS NOT ? LIMIT 1`,
      )
      .get(projectId, chapterId, hash) !== undefined
  );
}

/** The fingerprint also covers what is known of the chapter. */
function isOtherText(db: Database, projectId: string, chapterId: string, chunks: readonly ChapterChunk[]): boolean {
  const stored = db
    .prepare<[string, string], string>(`SELECT body_text FROM tessary_entry WHERE ${CHUNKS_OF_CHAPTER}`)
    .pluck()
    .all(projectId, chapterId);
  const texts = new Set(chunks.map(({ text }) => text));
  return stored.length > 0 && (stored.length !== chunks.length || stored.some((text) => !texts.has(text)));
}

function indexedChapterIds(db: Database, projectId: string): string[] {
  return db
    .prepare<[string], string>(
      `SELECT DISTINCT chapter_id FROM tessary_entry
       WHERE project_id = ? AND chapter_id IS NOT NULL AND source_kind = '${CHAPTER_SOURCE_KIND}'`,
    )
    .pluck()
    .all(projectId);
}
