/*
 * Wires the parts of the reference library together for one database: lanes, the store, ingestion,
 * registration, backfill and watchers share a single store and three in-memory work queues. A
 * source is registered in its turn, which writes its row and text, and its passages are then
 * indexed later in a separate queue, so registration never waits for vectors. Backfills and
 * watchers go through these same queues. Callers name a lane by descriptor, and one that can't be
 * resolved yields an empty or "unregistered" result instead of an error.
 */
import {
  MATERIAL_CHANGED_CHANNEL,
  type Material,
  type MaterialChangedEvent,
  type ResolvedModel,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { createWorkQueues } from "../../ground/work-queues";
import type { ReindexOptions } from "../../story/story-index/embedding-calls";
import { inPortions } from "../../story/story-index/in-portions";
import { deleteCraftVector } from "../craft/craft-entries";
import { createBackfill } from "./backfill";
import { createMaterialIngestion, type MaterialIngestionNeeds } from "./ingestion/ingest-material";
import { derivedRelPathFor } from "./ingestion/source-path";
import type { Lane, LaneDescriptor } from "./lane";
import { createLaneWatchers, type LaneWatchersNeeds } from "./lane-watchers";
import { createLanes, type LanesNeeds, laneKeyOf, readDerivedText, relInMaterialsOfSourcePath } from "./lanes";
import { createMaterialIndex, type MaterialIndexNeeds, type MaterialReindex } from "./material-index";
import { createMaterialStore, type MaterialStoreNeeds } from "./material-store";
import { MATERIAL_CHUNK_SOURCE_KIND } from "./passage-index";
import {
  createRegistration,
  type IndexLater,
  type MaterialRegistrationResult,
  type RegistrationOptions,
  type SourceTurn,
} from "./register-material";
import { createTellUnread } from "./tell-unread";

/**
 * `store` is omitted because `createMaterials` builds the one instance that indexing,
 * registration, backfill and watchers all use.
 */
export interface MaterialsNeeds
  extends LanesNeeds,
    MaterialStoreNeeds,
    MaterialIngestionNeeds,
    Omit<MaterialIndexNeeds, "store" | "textThreads">,
    Pick<LaneWatchersNeeds, "allowedPaths"> {
  textThreads: Pick<TextThreads, "run" | "answers">;
  channels: Pick<DesktopChannels, "push">;
}

/** The one queue of all that is indexed. */
const PASSAGES = "passages";

export type Materials = ReturnType<typeof createMaterials>;

/** The library of reference texts, of each project and of all: their register, and what a search finds of them. */
export function createMaterials(needs: MaterialsNeeds) {
  const { database, channels, log } = needs;
  const lanes = createLanes(needs);
  const store = createMaterialStore(needs);
  const runReindexMaterial = createMaterialIndex({ ...needs, store });
  // Keyed by lane: two backfills of the same lane run one after the other, while those of
  // different lanes may overlap.
  const enqueueBackfill = createWorkQueues();
  /** Whatever registers a source waits until others whose text has the same place are done; listing and deleting do not. */
  const enqueueSourceWork = createWorkQueues();
  // Used with the single key `PASSAGES`, so indexing runs one material at a time across all lanes.
  const enqueueIndexing = createWorkQueues();

  /** Waits its turn behind all others: the vectors of a long novel take a minute, and nothing else waits for them. */
  const reindexMaterial = (materialId: string, options?: ReindexOptions): Promise<MaterialReindex> =>
    enqueueIndexing(PASSAGES, async () => {
      // The row is read when the turn comes, not when the work was queued. A material deleted
      // while it waited therefore ends as "unregistered", and one renamed meanwhile is indexed
      // from its current row.
      const material = store.getRegisteredSource(materialId);
      if (!material) return { outcome: "unregistered", chunkCount: 0 };
      const lane = lanes.resolveLaneForMaterial(material);
      if (!lane) {
        const { scope, projectId } = material;
        const message = "material reindex: lane unresolvable (project unregistered / malformed row?) - skipping";
        log.warn({ materialId, scope, projectId }, message);
        return { outcome: "unresolvable", chunkCount: 0 };
      }
      return runReindexMaterial(lane, materialId, options);
    });

  const indexLater: IndexLater = (materialId, options) => {
    // Not awaited, so the caller goes on at once. The catch is needed because nobody else holds
    // this promise: without it a failed indexing would be an unhandled rejection.
    reindexMaterial(materialId, options).catch((err) =>
      log.warn({ err, materialId }, "material register: passages not indexed - the next start tries again"),
    );
  };

  const { ingestMaterial } = createMaterialIngestion(needs);
  const registration = createRegistration({ store, ingestMaterial, indexLater, log });
  const { runRegisterMaterial } = registration;
  // The key is the lane plus the lower-cased path of the derived text. Derived paths that differ
  // only in case, such as `A.md` and `a.md`, share one turn, since on a case-insensitive disk they
  // would be the same file.
  const inTurn: SourceTurn = (lane, relPath, work) =>
    enqueueSourceWork(`${laneKeyOf(lane)}/${derivedRelPathFor(relPath).toLowerCase()}`, work);

  const sendMaterialChanged = (event: MaterialChangedEvent): void => {
    try {
      channels.push(MATERIAL_CHANGED_CHANNEL, event);
    } catch (err) {
      // The change itself has already happened by the time it is announced, so a failed push is
      // logged and must not fail the work that sent it.
      log.warn({ err, event }, "material:changed broadcast failed - continuing (best-effort)");
    }
  };

  const tellUnread = createTellUnread(sendMaterialChanged);
  const runBackfillMaterials = createBackfill({ ...needs, store, indexLater, registration, inTurn, tellUnread });
  const backfillMaterials = async (descriptor: LaneDescriptor, options?: ReindexOptions) => {
    const lane = lanes.resolveMaterialLane(descriptor);
    // An unresolvable lane gives the same zero counts as a lane with nothing to do.
    if (!lane) return { registered: 0, skipped: 0, orphaned: 0 };
    const result = await enqueueBackfill(laneKeyOf(lane), () => runBackfillMaterials(lane, options));
    // `watchers` is declared further down. This read is safe because it comes after an await, when
    // `createMaterials` has run to its end.
    watchers.followDerivedTexts();
    // An empty job at the end of the indexing queue: it gets its turn once the passages queued
    // during the backfill have had theirs, so the returned promise covers them too. It stands
    // outside the lane's backfill turn, which is already free by then.
    await enqueueIndexing(PASSAGES, () => undefined);
    return result;
  };

  const watchers = createLaneWatchers({
    ...needs,
    lanes,
    store,
    // Takes the same turn as `registerMaterial`, so a change seen on disk and an explicit
    // registration of the same source never overlap.
    registerIfChanged: (lane, relPath) => inTurn(lane, relPath, () => registration.registerIfChanged(lane, relPath)),
    reindexMaterial,
    backfillMaterials,
    sendMaterialChanged,
    tellUnread,
  });

  /** One that could not be read again is passed over: a reindex of its old text would call it ready. */
  const renew = async ({ scope, projectId }: Pick<Lane, "scope" | "projectId">, options: ReindexOptions) => {
    // Counts only materials whose passages were written. Of five, with one "failed", one that
    // throws, one deleted meanwhile and two written, the result is 2.
    let written = 0;
    for (const { materialId, status } of store.listMaterialSummaries(scope, projectId)) {
      if (status === "failed") continue;
      try {
        if ((await reindexMaterial(materialId, options)).outcome === "written") written += 1;
      } catch (err) {
        log.warn({ err, materialId }, "material renewal: per-item reindex failed - continuing");
      }
    }
    return written;
  };

  /** Vectors that fit no search any more would hold the whole craft index to their model. */
  const forgetFormerCraftVectors = async ({ modelId }: ResolvedModel) => {
    // With `modelId` "b", rows of model "a" are picked, while those of "b" or with no model stay.
    // The query has no condition on scope, so it covers chunks of project materials as well as
    // shared ones.
    const left = database
      .getDb()
      .prepare<[string, string], string>(
        "SELECT craft_id FROM tessary_craft_entry WHERE source_kind = ? AND model IS NOT NULL AND model <> ?",
      )
      .pluck()
      .all(MATERIAL_CHUNK_SOURCE_KIND, modelId);
    await inPortions(database, left, (db, portion) => {
      const forget = db.prepare(
        "UPDATE tessary_craft_entry SET content_hash = NULL, model = NULL, dim = NULL WHERE craft_id = ?",
      );
      // The entry itself stays, and only its vector and the three columns describing that vector
      // go.
      for (const craftId of portion) {
        if (database.isSqliteVecAvailable()) deleteCraftVector(db, craftId);
        forget.run(craftId);
      }
    });
  };

  // Order matters: members written after the two spreads replace those of the same name, so
  // callers get the `updateName` below and not the store's own.
  return {
    materialIndexer: {
      ...lanes,
      ...store,

      /** The text that readers get to see. Undefined when it, or the material's folder, is out of reach. */
      async readDerivedTextForMaterial(material: Material): Promise<string | undefined> {
        const lane = lanes.resolveLaneForMaterial(material);
        const relPath = relInMaterialsOfSourcePath(material);
        return lane && relPath !== undefined ? readDerivedText(lane, relPath) : undefined;
      },

      /** Searches name the material too. One that could not be read again is passed over, as in `renew`. */
      updateName(materialId: string, name: string): void {
        // The name is stored before indexing is queued, as the reindex reads it from the row. An
        // unknown id passes the check too, and its reindex simply ends as "unregistered".
        store.updateName(materialId, name);
        if (store.getRegisteredSource(materialId)?.status !== "failed") indexLater(materialId);
      },

      reindexMaterial,
      backfillMaterials,
      backfillGlobalMaterials: (options?: ReindexOptions) => backfillMaterials({ scope: "global" }, options),
      backfillProjectMaterials: (projectDir: string, options?: ReindexOptions) =>
        backfillMaterials({ scope: "project", projectDir }, options),

      listMaterialRowsForLane(descriptor: LaneDescriptor) {
        const lane = lanes.resolveMaterialLane(descriptor);
        return lane ? store.listMaterialSummaries(lane.scope, lane.projectId) : [];
      },

      async registerMaterial(
        descriptor: LaneDescriptor,
        relPath: string,
        options?: RegistrationOptions,
      ): Promise<MaterialRegistrationResult> {
        const lane = lanes.resolveMaterialLane(descriptor);
        if (!lane) return { outcome: "unregistered" };
        return inTurn(lane, relPath, () => runRegisterMaterial(lane, relPath, options));
      },

      renewProjectMaterials: (projectId: string, { force }: { force: boolean }) =>
        renew({ scope: "project", projectId }, { force }),

      async renewSharedMaterials(resolveModel: () => ResolvedModel): Promise<void> {
        // Renewal comes first, so that only vectors it did not replace, such as those of failed
        // materials, still carry a former model when the next step clears them.
        await renew({ scope: "global", projectId: null }, { force: true, resolveModel });
        await forgetFormerCraftVectors(resolveModel());
      },
    },
    sendMaterialChanged,
    watchers,
  };
}
