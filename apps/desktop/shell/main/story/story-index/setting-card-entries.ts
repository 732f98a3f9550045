/*
 * Keeps the search entries of a project's cards in step with its project document, one card at a
 * time or all of them in a run. A run looks up the registered project, loads its document, passes
 * parts of it on to the relation graph, the world state and the promise registry, and then gives
 * the cards to runIndex with callbacks that write, list and remove entries. A side step that
 * throws is logged and does not stop the card pass. Runs wait in a queue for their folder, while
 * single writes and deletes do not enter that queue.
 */
import { resolve } from "node:path";
import type { AssetCard, ProjectDocument, ResolvedModel } from "@tessary/shared-contracts";
import { hashOf } from "../../ground/content-hash";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import { createWorkQueues } from "../../ground/work-queues";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { WorldStore } from "../world-state/world-store";
import { askOnce } from "./ask-once";
import type { EmbeddingWarnings } from "./embed-texts";
import { CARD_EMBEDDING, type ReindexOptions } from "./embedding-calls";
import { type IndexRunResult, NOTHING_INDEXED, runIndex } from "./index-run";
import type { LoadProject } from "./project-snapshot";
import { createPromiseMirror } from "./promise-mirror";
import { createRelationGraphIndex } from "./relation-graph";
import { findRenewableProject } from "./renewable-projects";
import { materializeAssetCardBody } from "./setting-card-text";
import type { EntryVectorTable } from "./vector-table";
import type { EntryWriter } from "./write-entry";

const ASSET_CARD_SOURCE_KIND = "setting_card";

const WARNINGS: EmbeddingWarnings = {
  otherModel: "asset_cards reindex: model mismatch (prevailing vs resolved) — FTS-only; run rebuild to migrate",
  // The kind is ignored because a card has one vector only, its body.
  refusedVector: () => "asset_cards reindex: embedding dim mismatch — FTS-only",
  failedCall: "asset_cards reindex: embed failed — FTS-only",
};

export interface AssetCardEntriesNeeds {
  database: Pick<StoryDatabase, "transaction">;
  worldStore: Pick<WorldStore, "mergeSubjectsOfCards" | "backfillWorldSliceEpisodeIds">;
  writer: EntryWriter;
  vectorTable: Pick<EntryVectorTable, "fitToModel">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  loadProject: LoadProject;
  resolveEmbeddingModel: () => ResolvedModel | undefined;
  log: Logger;
}

export type AssetCardEntries = ReturnType<typeof createAssetCardEntries>;

/** Makes the cards of the story's plan searchable, with the bonds between them and the promises to the reader. */
export function createAssetCardEntries(needs: AssetCardEntriesNeeds) {
  const { database, worldStore, writer, vectorTable, projectRepository, loadProject, resolveEmbeddingModel, log } =
    needs;
  const reindexRelationGraph = createRelationGraphIndex(needs);
  const reindexForeshadowRegistry = createPromiseMirror(database);
  // The queues belong to this one instance; a second call of createAssetCardEntries gets its own
  // and would not wait for runs here.
  const inflightReindexes = createWorkQueues();

  /** Answers false when there was nothing to write. */
  const reindexAssetCard = async (
    card: AssetCard,
    projectId: string,
    options: ReindexOptions = {},
  ): Promise<boolean> => {
    const { id, type, name, status } = card;
    const logFields = { projectId, cardId: id };
    // Cards and file assets share one id space within a project, and their kinds differ by one
    // word: "asset_card" is a file's row, "setting_card" is ours. Writing without this look would
    // put the card over the file's row.
    if (writer.readStoredEntry(projectId, id)?.sourceKind === "asset_card") {
      log.warn(
        logFields,
        "asset_cards reindex: card.id collides with a project_assets row (source_kind=asset_card) - skipping to avoid clobbering the file-asset row",
      );
      return false;
    }
    // The body starts with the card's name and also holds summary, details and tags, so the hash
    // below notices a rename without listing the name. Type and status are kept out of the body
    // and therefore have to be hashed separately.
    const body = materializeAssetCardBody(card);
    return writer.writeIndexEntry(
      {
        projectId,
        id,
        sourceKind: ASSET_CARD_SOURCE_KIND,
        type,
        name,
        bodyText: body,
        status,
        hash: hashOf({ type, status, body }),
        vectorTexts: [{ kind: "body", text: body }],
      },
      { ...options, calls: CARD_EMBEDDING, warnings: WARNINGS, logFields },
    );
  };

  // No source kind is checked here, so the caller must pass the id of a card entry. The full run
  // does, since its ids come from a listing limited to that kind.
  const reindexAssetCardDelete = (projectId: string, cardId: string): void =>
    writer.deleteIndexEntry(projectId, cardId);

  const runReindexAssetCards = async (
    projectPath: string,
    { force, resolveModel = resolveEmbeddingModel }: ReindexOptions,
  ): Promise<IndexRunResult> => {
    const projectId = findRenewableProject(projectRepository, projectPath)?.projectId;
    if (projectId === undefined) {
      log.warn({ projectPath }, "asset_cards reindex: project not registered — skipping (no registry projectId)");
      return NOTHING_INDEXED;
    }
    let document: ProjectDocument | null;
    try {
      document = await loadProject(projectPath);
    } catch (err) {
      log.warn({ projectPath, err }, "asset_cards reindex: loadProject threw — skipping (nothing to index)");
      return NOTHING_INDEXED;
    }
    // A document that cannot be read says nothing about which cards are gone.
    if (!document) return NOTHING_INDEXED;

    // A document without cards counts as an empty list and still goes on to runIndex, unlike a
    // null document, so entries of earlier cards can be cleaned up.
    const { asset_cards: stored = [], relationship_graph: graph, episode_outlines } = document;
    // Work has to fail synchronously to be caught here, because its result is neither awaited nor
    // looked at.
    const beside = (name: string, work: () => unknown) => {
      try {
        work();
      } catch (err) {
        log.warn({ projectId, err }, `${name} reindex failed — continuing (asset_cards indexing unaffected)`);
      }
    };
    beside("relationship_graph", () => reindexRelationGraph(graph, projectId));
    beside("world subjects", () => worldStore.mergeSubjectsOfCards(projectId, stored, log));
    // Maps outline id to index, so an outline { id: "e7", index: 3 } gives "e7" → 3. Without
    // outlines the map is empty and the step still runs.
    const places = new Map(episode_outlines?.map(({ id, index }) => [id, index]));
    beside("world slices", () => worldStore.backfillWorldSliceEpisodeIds(projectId, places));
    beside("promise_registry", () => reindexForeshadowRegistry(document, projectId));

    const cards = lastOfEachId(stored, (repeated) =>
      log.warn(
        { projectId, repeated },
        "asset_cards reindex: duplicate card ids in project.yaml - last-wins (earlier card overwritten)",
      ),
    );
    // Prepare and all card writes of the run share this object, and with it the same wrapped
    // resolver.
    const options = { force, resolveModel: askOnce(resolveModel) };
    return runIndex({
      folder: projectPath,
      items: cards.map((card) => ({ id: card.id, write: () => reindexAssetCard(card, projectId, options) })),
      // Limited to card entries, so that rows of other kinds in the same project are not taken for
      // orphans.
      listIndexed: () => writer.listStoredIds(projectId, ASSET_CARD_SOURCE_KIND),
      removeOrphan: (cardId) => reindexAssetCardDelete(projectId, cardId),
      async prepare() {
        // The vector table is fitted only on a forced run that has cards; otherwise the resolver
        // is not called here.
        const model = force && cards.length > 0 ? options.resolveModel() : undefined;
        if (!model) return;
        // Probes with the same texts that the writes will embed. A failure is logged and
        // swallowed, so prepare still succeeds.
        await vectorTable
          .fitToModel(model, cards.map(materializeAssetCardBody), CARD_EMBEDDING)
          .catch((err) => log.warn({ projectId, err }, "asset_cards reindex: dim probe failed - entry_vec left as-is"));
      },
      warnings: {
        unlisted: "asset_cards reindex: cannot enumerate indexed cards — skipping orphan cleanup",
        orphanStays: "asset_cards reindex: orphan delete failed — continuing",
        itemFailed: "asset_cards reindex: per-card reindex failed — continuing",
      },
      logFields: (cardId) => ({ projectId, cardId }),
      log,
    });
  };

  return {
    reindexAssetCard,
    reindexAssetCardDelete,

    /** Runs of one project follow each other, each with its own result. */
    reindexAssetCards(projectPath: string, options: ReindexOptions = {}): Promise<IndexRunResult> {
      const folder = resolve(projectPath);
      return inflightReindexes(folder, () => runReindexAssetCards(folder, options));
    },
  };
}

/** Written one after the other, the cards of one id would be embedded anew at every run. */
function lastOfEachId(cards: readonly AssetCard[], onRepeated: (ids: string[]) => void): AssetCard[] {
  const byId = new Map<string, AssetCard>();
  const repeated = new Set<string>();
  for (const card of cards) {
    if (byId.has(card.id)) repeated.add(card.id);
    // Setting an existing key keeps its first position but takes the new value: ids a, b, a give
    // the second a, then b, and a is reported once.
    byId.set(card.id, card);
  }
  if (repeated.size > 0) onRepeated([...repeated]);
  return [...byId.values()];
}
