/*
 * Keeps a row and two vectors for each craft document. A scan lists the files, deletes the rows
 * whose document is gone and then offers each file to writeDocument, which compares hashes, finds
 * a summary, embeds body and identity text, and stores the result in one transaction. Writes and
 * deletes of one id go through the same work queue, so they take effect in the order in which they
 * were asked for. A document whose embedding fails is still stored for search by words and is
 * tried again at the next scan.
 */
import { errorMessage, type ResolvedModel } from "@tessary/shared-contracts";
import { hashOf } from "../../../ground/content-hash";
import type { StoryDatabase } from "../../../ground/database/connection";
import { vectorIdOf } from "../../../ground/database/entry-ids";
import type { Logger } from "../../../ground/logging/process-logger";
import { createWorkQueues } from "../../../ground/work-queues";
import { buildIdentityText, resolveDocSummary } from "../../../story/story-index/document-summary";
import { createTextEmbedding, type EmbeddingWarnings } from "../../../story/story-index/embed-texts";
import type { Embed, ReindexOptions } from "../../../story/story-index/embedding-calls";
import { CRAFT_EMBEDDING, CRAFT_VECTOR_STORE } from "../cards/claim-vectors";
import { deleteCraftEntry, deleteCraftVector, insertCraftVector, storeCraftEntry } from "../craft-entries";
import {
  type CraftDocumentKind,
  type CraftFolders,
  isCraftDocumentId,
  listCraftMdFiles,
  readCraftDocument,
} from "./craft-document";

export interface CraftDocumentsNeeds {
  database: StoryDatabase;
  craftFolders: CraftFolders;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  resolveSummaryModel: () => Promise<ResolvedModel | undefined>;
  embed: Embed;
  log: Logger;
}

interface StoredDocument {
  sourceKind: string;
  /**
   * Null when the last write had no vectors, which makes the next scan write the document again.
   */
  contentHash: string | null;
  summaryText: string | null;
  summarySource: string | null;
  summaryHash: string | null;
}

/**
 * The order matters: writeDocument pairs these with the returned vectors by position, so it must
 * match the texts given to embedTexts, body at 0 and identity at 1.
 */
const VECTOR_KINDS = ["body", "identity"] as const;

const WARNINGS: EmbeddingWarnings = {
  otherModel: "craft reindex: model mismatch (prevailing vs resolved) - FTS-only; run rebuild to migrate",
  refusedVector: (kind) => `craft reindex: ${kind} embedding dim mismatch - FTS-only`,
  failedCall: "craft reindex: embed failed - FTS-only",
};

export type CraftDocumentIndex = ReturnType<typeof createCraftDocumentIndex>;

/** Keeps the craft search in step with the documents in the craft folders. */
export function createCraftDocumentIndex(needs: CraftDocumentsNeeds) {
  const { database, craftFolders, resolveEmbeddingModel, resolveSummaryModel, embed, log } = needs;
  // The next scan, or a rebuild, comes back to what has no vectors.
  const embedTexts = createTextEmbedding({ database, embed, noteSilence: () => undefined, log }, CRAFT_VECTOR_STORE);
  /** An older text whose vectors took long must not replace a newer one, nor bring back a deleted document. */
  const inflightDocuments = createWorkQueues();

  const readStored = (craftId: string): StoredDocument | undefined =>
    database
      .getDb()
      .prepare<[string], StoredDocument>(
        `SELECT source_kind AS sourceKind, content_hash AS contentHash, summary_text AS summaryText,
           summary_source AS summarySource, summary_hash AS summaryHash
         FROM tessary_craft_entry WHERE craft_id = ?`,
      )
      .get(craftId);

  const writeDocument = async (
    filePath: string,
    sourceKind: CraftDocumentKind,
    { force, resolveModel = resolveEmbeddingModel }: ReindexOptions,
  ): Promise<void> => {
    // Read inside the queued work, not before, so a write that had to wait stores the file as it
    // is by then.
    const { craftId, craftType, name, source, tags, summary: curated, body } = await readCraftDocument(filePath);
    if (!isCraftDocumentId(craftId)) {
      log.warn({ filePath, craftId }, "craft reindex: doc has no craft id of its own - skipping");
      return;
    }
    const stored = readStored(craftId);
    // The title is not hashed because it comes from the body or the id, which are. A generated
    // summary is left out too, so it alone causes no rewrite; nor does a change of embedding
    // model, for which force is needed.
    const hash = hashOf({ id: craftId, craft_type: craftType, source, tags, summary: curated ?? null, body });
    // The kind is compared apart from the hash: a shipped file with the same text as the author's
    // deleted one must still take over the row.
    if (!force && stored?.contentHash === hash && stored.sourceKind === sourceKind) return;

    const logLabel = "craft reindex";
    const summary = await resolveDocSummary({
      curated,
      body,
      stored,
      resolveModel: resolveSummaryModel,
      logLabel,
      log,
    });
    // Gives both vectors or nothing. Only a forced write may bring in another model; otherwise the
    // document stays without vectors, as the warning says.
    const embedded = await embedTexts({
      texts: [
        { kind: "body", text: body },
        { kind: "identity", text: buildIdentityText(name, craftType, summary.text) },
      ],
      calls: CRAFT_EMBEDDING,
      warnings: WARNINGS,
      logFields: { craftId },
      resolveModel,
      mayChangeModel: force,
    });

    // Everything slow is done by now. Row and vectors change together, so a search does not meet
    // new text with old vectors.
    database.transaction((db) => {
      const entry = { craftId, craftType, sourceKind };
      storeCraftEntry(db, {
        ...entry,
        name,
        bodyText: body,
        tags: tags.length > 0 ? tags : null,
        source,
        summary,
        hash: embedded ? hash : null,
        model: embedded?.modelId ?? null,
        dim: embedded?.vectors[0]?.length ?? null,
      });
      if (!database.isSqliteVecAvailable()) return;
      // Old vectors go even when there are no new ones, because they describe the former text.
      for (const [at, kind] of VECTOR_KINDS.entries()) {
        const vectorId = vectorIdOf(craftId, kind);
        deleteCraftVector(db, vectorId);
        const vector = embedded?.vectors[at];
        if (vector) insertCraftVector(db, { ...entry, vectorId, kind, vector });
      }
    });
  };

  /** Throws when the file cannot be read. */
  const reindexCraftDoc = (
    { filePath, craftId, sourceKind }: { filePath: string; craftId: string; sourceKind: CraftDocumentKind },
    options: ReindexOptions = {},
  ): Promise<void> => inflightDocuments(craftId, () => writeDocument(filePath, sourceKind, options));

  // Queued under the same id as the writes, so a delete asked for during a slow write runs after
  // it and wins.
  const reindexCraftDelete = (craftId: string): Promise<void> =>
    inflightDocuments(craftId, async () =>
      database.transaction((db) => {
        deleteCraftEntry(db, craftId);
        if (!database.isSqliteVecAvailable()) return;
        for (const kind of VECTOR_KINDS) deleteCraftVector(db, vectorIdOf(craftId, kind));
      }),
    );

  /** Of documents alone: cards and passages of materials stand in the same table. */
  const listIndexedDocuments = (): string[] => {
    try {
      return database
        .getDb()
        .prepare<[], string>(
          "SELECT craft_id FROM tessary_craft_entry WHERE source_kind NOT IN ('material_chunk', 'craft_card')",
        )
        .pluck()
        .all();
    } catch (error) {
      // An empty answer makes the scan find no orphans, so a failed query deletes nothing.
      log.warn({ err: errorMessage(error) }, "craft scan: cannot enumerate indexed docs - skipping orphan cleanup");
      return [];
    }
  };

  // Takes one item after another. The count includes work that returned early, such as an
  // unchanged document: three items of which one throws give 2.
  const forEach = async <Item>(items: readonly Item[], warning: string, work: (item: Item) => Promise<void>) => {
    let done = 0;
    for (const item of items) {
      try {
        await work(item);
        done += 1;
      } catch (error) {
        log.warn({ item, err: errorMessage(error) }, warning);
      }
    }
    return done;
  };

  /** Answers how many were written. One that fails does not stop the others. */
  const reindexEach = (documents: Awaited<ReturnType<typeof listCraftMdFiles>>, options?: ReindexOptions) =>
    forEach(documents, "craft: per-doc reindex failed - continuing", (document) => reindexCraftDoc(document, options));

  return {
    reindexCraftDoc,
    reindexCraftDelete,
    reindexEach,
    listCraftMdFiles: () => listCraftMdFiles(craftFolders, log),

    /** Brings the index in line with the folders. Never fails. */
    async scanAndReindexCraftKb(): Promise<void> {
      const documents = await listCraftMdFiles(craftFolders, log);
      const present = new Set(documents.map(({ craftId }) => craftId));
      const orphans = listIndexedDocuments().filter((craftId) => !present.has(craftId));
      await forEach(orphans, "craft scan: orphan delete failed - continuing", reindexCraftDelete);
      await reindexEach(documents);
    },
  };
}
