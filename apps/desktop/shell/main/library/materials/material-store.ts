import {
  errorMessage,
  type Material,
  type MaterialChunkSpan,
  type MaterialProvenance,
  materialSchema,
  parseJson,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { CHAPTER_COUNT } from "../../ground/database/tables/materials";
import type { Logger } from "../../ground/logging/process-logger";
import type { CraftCardStore } from "../craft/cards/card-store";
import type { CraftDistillLedgers } from "../craft/distillation/ledger";
import { materialSourcePath } from "./ingestion/source-path";
import type { Lane, MaterialLookup } from "./lane";
import {
  decodeMaterialChunkCraftId,
  markedPlace,
  materialChunkCraftId,
  materialIdAt,
  storedSourcePath,
} from "./material-ids";
import {
  CHUNK_COUNT,
  LONG_COLUMNS,
  type MaterialSummaryRow,
  rowToMaterial,
  rowToSummaryRow,
  SOURCE_COLUMNS,
  type StoredRow,
  SUMMARY_COLUMNS,
} from "./material-rows";
import { passageIndexOf, removePassages, removePassagesEverywhere } from "./passage-index";

export interface MaterialStoreNeeds {
  database: StoryDatabase;
  cards: Pick<CraftCardStore, "markCraftTeachingsStaleByMaterial" | "listCraftTeachingIdsByMaterial">;
  distillLedgers: Pick<
    CraftDistillLedgers,
    "getCraftDistillLedger" | "upsertCraftDistillLedger" | "removeCraftDistillLedger"
  >;
  log: Logger;
}

export type RegisteredSource = Omit<Material, "chunkSpans">;

interface FoundSource {
  materialId: string;
  name: string;
  relPath: string;
}

/** What a reindex finds out. */
export type IndexedMaterial = Pick<Material, "materialId" | "chapters" | "chunkSpans" | "quality" | "status">;

type IndexedRow = ReturnType<typeof indexedRow>;

/** To be made before the record is looked at once more: that of a novel takes many milliseconds. */
export function indexedRow({ materialId, chapters, chunkSpans, quality, status }: IndexedMaterial) {
  return {
    materialId,
    chapters: JSON.stringify(chapters),
    chunkSpans: JSON.stringify(chunkSpans),
    quality: JSON.stringify(quality),
    status,
  };
}

export type MaterialStore = ReturnType<typeof createMaterialStore>;

const NO_PROJECT = "listMaterialRows/listMaterialSummaries: project 车道必须携带 registry projectId（CR-008）";

/** The register of materials. A row that cannot be read counts as absent, and the next registration replaces it. */
export function createMaterialStore({ database, cards, distillLedgers, log }: MaterialStoreNeeds) {
  const { getDb } = database;
  /** By craft id, of materials that a search has met. Parsing those of a novel takes many milliseconds. */
  const spansByMaterial = new Map<string, ReadonlyMap<string, MaterialChunkSpan>>();

  const selectOfLane = (columns: string, scope: Material["scope"], projectId?: string | null): StoredRow[] => {
    if (scope === "project" && !projectId) throw new Error(NO_PROJECT);
    const owner = (scope === "project" && projectId) || null;
    const select = `SELECT ${columns} FROM tessary_material WHERE scope = ? AND project_id IS ? ORDER BY source_path`;
    return getDb().prepare<[string, string | null], StoredRow>(select).all(scope, owner);
  };

  const getMaterialRow = (materialId: string): Material | undefined => {
    const select = `SELECT ${SUMMARY_COLUMNS}, ${LONG_COLUMNS} FROM tessary_material WHERE material_id = ?`;
    const row = getDb().prepare<[string], StoredRow>(select).get(materialId);
    return row && rowToMaterial(row);
  };

  /** Without its passages, which are many more than its chapters. */
  const getRegisteredSource = (materialId: string): RegisteredSource | undefined => {
    const select = `SELECT ${SUMMARY_COLUMNS}, chapters_json AS chapters
      FROM tessary_material WHERE material_id = ?`;
    const row = getDb().prepare<[string], StoredRow>(select).get(materialId);
    return row && rowToMaterial({ ...row, chunkSpans: "[]" });
  };

  const chunkSpansOf = (materialId: string): ReadonlyMap<string, MaterialChunkSpan> => {
    const known = spansByMaterial.get(materialId);
    if (known) return known;
    const select = "SELECT chunk_spans_json FROM tessary_material WHERE material_id = ?";
    const json = getDb().prepare<[string], string>(select).pluck().get(materialId);
    const spans = materialSchema.shape.chunkSpans.safeParse(parseJson(json ?? "[]")).data ?? [];
    const byCraftId = new Map(
      spans.map((span) => [materialChunkCraftId(materialId, span.chapterIndex, span.chunkIndex), span]),
    );
    if (byCraftId.size > 0) spansByMaterial.set(materialId, byCraftId);
    return byCraftId;
  };

  /** Cards keep the passages that they quote. */
  const notifyCraftDistillMaterialDeleted = (materialId: string): void => {
    try {
      cards.markCraftTeachingsStaleByMaterial(materialId);
      const ledger = distillLedgers.getCraftDistillLedger(materialId);
      if (ledger) distillLedgers.upsertCraftDistillLedger({ ...ledger, status: "material-deleted", phase: null });
    } catch (error) {
      log.warn(
        { err: errorMessage(error), materialId },
        "material delete: craft card stale hook failed - continuing (cards keep quote snapshots)",
      );
    }
  };

  /**
   * The material is gone at once, for all who ask; its passages follow in portions. A registration that is under way looks
   * whether the files are still there.
   */
  const removeRows = async (materialId: string): Promise<void> => {
    const owner = getDb()
      .prepare<[string], { projectId: string | null }>(
        "SELECT project_id AS projectId FROM tessary_material WHERE material_id = ?",
      )
      .get(materialId);
    getDb().prepare("DELETE FROM tessary_material WHERE material_id = ?").run(materialId);
    spansByMaterial.delete(materialId);
    notifyCraftDistillMaterialDeleted(materialId);
    if (!owner) return removePassagesEverywhere(database, materialId);
    const index = passageIndexOf(owner.projectId);
    await removePassages(database, index, index.listIds(getDb(), materialId));
  };

  const lookup: MaterialLookup = { getMaterialRow };
  return {
    ...lookup,
    getRegisteredSource,

    /** How many passages the record knows. */
    countPassages: (materialId: string): number =>
      getDb()
        .prepare<[string], number>(`SELECT ${CHUNK_COUNT} FROM tessary_material WHERE material_id = ?`)
        .pluck()
        .get(materialId) ?? 0,

    listMaterialRows: (scope: Material["scope"], projectId?: string | null): Material[] =>
      selectOfLane(`${SUMMARY_COLUMNS}, ${LONG_COLUMNS}`, scope, projectId).flatMap((row) => rowToMaterial(row) ?? []),

    listMaterialSummaries: (scope: Material["scope"], projectId?: string | null): MaterialSummaryRow[] =>
      selectOfLane(`${SUMMARY_COLUMNS}, ${CHAPTER_COUNT} AS chapterCount`, scope, projectId).flatMap(
        (row) => rowToSummaryRow(row) ?? [],
      ),

    /** By material id, of all lanes. */
    listMaterialNames: (): Record<string, string> => {
      const select = "SELECT material_id AS materialId, name FROM tessary_material";
      const rows = getDb().prepare<[], { materialId: string; name: string }>(select).all();
      return Object.fromEntries(rows.map(({ materialId, name }) => [materialId, name]));
    },

    /** Without reading the records. */
    listSources: ({ scope, projectId }: Lane): { materialId: string; relPath: string }[] =>
      selectOfLane(SOURCE_COLUMNS, scope, projectId).map(({ materialId, sourcePath = "" }) => ({
        materialId,
        relPath: sourcePath.slice(materialSourcePath(scope, "").length),
      })),

    /** The id of a source, whether or not it is registered. */
    materialIdAt: (lane: Lane, relPath: string): string => materialIdAt(getDb(), lane, relPath),

    isRegistered: (materialId: string): boolean =>
      getDb().prepare("SELECT 1 FROM tessary_material WHERE material_id = ?").get(materialId) !== undefined,

    /** What the author has entered stays. */
    upsertMaterialRow(material: Material): void {
      const former = getRegisteredSource(material.materialId);
      getDb()
        .prepare(UPSERT)
        .run({
          ...material,
          name: former?.name ?? material.name,
          sourcePath: storedSourcePath(material),
          provenance: JSON.stringify(preserveCuratedProvenance(material.provenance, former?.provenance)),
          quality: JSON.stringify(material.quality),
          chapters: JSON.stringify(material.chapters),
          chunkSpans: JSON.stringify(material.chunkSpans),
          charCount: material.quality.charCount,
        });
      spansByMaterial.delete(material.materialId);
    },

    /**
     * For a copied project, whose folder has the same materials. Without a record, what the author has corrected in a
     * derived text would pass for the text of an older source.
     */
    copyMaterialRows(fromProjectId: string, toProjectId: string): void {
      const copy = getDb().prepare(COPY);
      for (const { materialId, sourcePath = "" } of selectOfLane(SOURCE_COLUMNS, "project", fromProjectId)) {
        copy.run({ materialId, projectId: toProjectId, ...markedPlace(sourcePath, toProjectId) });
      }
    },

    /** What the author enters, in place of what is known. */
    updateProvenance(materialId: string, provenance: MaterialProvenance): void {
      getDb()
        .prepare("UPDATE tessary_material SET provenance_json = ?, updated_at = datetime('now') WHERE material_id = ?")
        .run(JSON.stringify(provenance), materialId);
    },
    updateName(materialId: string, name: string): void {
      getDb()
        .prepare("UPDATE tessary_material SET name = ?, updated_at = datetime('now') WHERE material_id = ?")
        .run(name, materialId);
    },

    /** Answers false when the material was deleted meanwhile. */
    storeIndexed({ materialId, chapters, chunkSpans, quality, status }: IndexedRow): boolean {
      spansByMaterial.delete(materialId);
      const { changes } = getDb()
        .prepare(
          `UPDATE tessary_material SET chapters_json = ?, chunk_spans_json = ?, quality_json = ?, status = ?,
             updated_at = datetime('now') WHERE material_id = ?`,
        )
        .run(chapters, chunkSpans, quality, status, materialId);
      return changes > 0;
    },

    /** For a material that the author deletes. Its files are left to the caller, who should not wait in between. */
    deleteMaterialRows(materialId: string): Promise<void> {
      getDb().prepare("DELETE FROM tessary_missing_material WHERE material_id = ?").run(materialId);
      return removeRows(materialId);
    },

    /**
     * For a material whose source is gone. It may come back: from an earlier version of the project, or by the program that
     * keeps the folder in step with another computer.
     */
    setMissingAside(materialId: string): Promise<void> {
      getDb().prepare(SET_ASIDE).run(materialId);
      return removeRows(materialId);
    },

    /** What was known of a source that is there again. Answers false when nothing was set aside. */
    bringBack: (materialId: string): boolean =>
      database.transaction((db) => {
        const { changes } = db.prepare(BRING_BACK).run(materialId);
        db.prepare("DELETE FROM tessary_missing_material WHERE material_id = ?").run(materialId);
        return changes > 0;
      }),

    /** The sources of the lane that had this content, also those that are away. */
    findSourcesByHash({ scope, projectId }: Lane, sourceHash: string): FoundSource[] {
      const rows = getDb()
        .prepare<unknown[], { materialId: string; name: string; sourcePath: string }>(FIND_BY_HASH)
        .all({ scope, projectId, sourceHash });
      const prefix = materialSourcePath(scope, "").length;
      return rows.map(({ sourcePath, ...found }) => ({ ...found, relPath: sourcePath.slice(prefix) }));
    },

    /** For a source that is gone and was found in another place. What is known of it waits there to be brought back. */
    async moveMissing(materialId: string, { scope, projectId }: Lane, relPath: string, name: string): Promise<void> {
      if (getRegisteredSource(materialId)) {
        getDb().prepare(SET_ASIDE).run(materialId);
        await removeRows(materialId);
      }
      const plainPath = materialSourcePath(scope, relPath);
      const sourcePath = storedSourcePath({ materialId, scope, projectId, provenance: { sourcePath: plainPath } });
      getDb().prepare(MOVE_MISSING).run({ materialId, name, plainPath, sourcePath });
    },

    /** For a source that is registered for the first time, or again: its cards take it for deleted. */
    async noteReturnToCraft(
      materialId: string,
      { wasAway, readText }: { wasAway: boolean; readText(): Promise<string | undefined> },
    ): Promise<void> {
      const ledger = distillLedgers.getCraftDistillLedger(materialId);
      if (ledger?.status === "material-deleted") {
        if (wasAway && ledger.distilledAt !== null)
          distillLedgers.upsertCraftDistillLedger({ ...ledger, status: "done" });
        else distillLedgers.removeCraftDistillLedger(materialId);
      }
      if (cards.listCraftTeachingIdsByMaterial(materialId).length === 0) return;
      cards.markCraftTeachingsStaleByMaterial(materialId, await readText());
    },

    /** Those of all passages of the materials that the ids name. */
    lookupMaterialChunkSpans(craftIds: readonly string[]): ReadonlyMap<string, MaterialChunkSpan> {
      const materialIds = new Set(craftIds.flatMap((craftId) => decodeMaterialChunkCraftId(craftId)?.materialId ?? []));
      const found = [...materialIds].map(chunkSpansOf);
      const [only] = found;
      return only && found.length === 1 ? only : new Map(found.flatMap((spans) => [...spans]));
    },
  };
}

function preserveCuratedProvenance(fresh: MaterialProvenance, former?: MaterialProvenance): MaterialProvenance {
  if (!former) return fresh;
  return {
    ...fresh,
    medium: former.medium,
    tier: former.tier,
    author: former.author ?? fresh.author,
    lang: former.lang ?? fresh.lang,
    originDate: former.originDate ?? fresh.originDate,
    description: former.description ?? fresh.description,
    url: former.url ?? fresh.url,
  };
}

/** Replaced by a later registration, unlike the lane and the passages that are indexed. */
const RENEWED_VALUES = {
  kind: "@kind",
  name: "@name",
  source_path: "@sourcePath",
  format: "@format",
  provenance_json: "@provenance",
  quality_json: "@quality",
  chapters_json: "@chapters",
  content_hash: "@contentHash",
  char_count: "@charCount",
  status: "@status",
  updated_at: "datetime('now')",
};
const columns = Object.keys(RENEWED_VALUES);
const UPSERT = `
  INSERT INTO tessary_material (material_id, scope, project_id, chunk_spans_json, ${columns.join(", ")})
  VALUES (@materialId, @scope, @projectId, @chunkSpans, ${Object.values(RENEWED_VALUES).join(", ")})
  ON CONFLICT (material_id) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(", ")}`;

/** Its passages are made when the copy is opened. */
const COPY = `
  INSERT INTO tessary_material (material_id, scope, project_id, chunk_spans_json, ${columns.join(", ")})
  SELECT @copyId, scope, @projectId, '[]',
    ${columns.map((column) => (column === "source_path" ? "@copyPath" : column)).join(", ")}
  FROM tessary_material WHERE material_id = @materialId`;

const ALL_COLUMNS = `material_id, scope, project_id, ${columns.join(", ")}`;
const SET_ASIDE = `INSERT OR REPLACE INTO tessary_missing_material (${ALL_COLUMNS})
  SELECT ${ALL_COLUMNS} FROM tessary_material WHERE material_id = ?`;
const BRING_BACK = `INSERT OR IGNORE INTO tessary_material (${ALL_COLUMNS})
  SELECT ${ALL_COLUMNS} FROM tessary_missing_material WHERE material_id = ?`;
const findByHashIn = (table: string): string =>
  `SELECT material_id AS materialId, name, json_extract(provenance_json, '$.sourcePath') AS sourcePath FROM ${table}
   WHERE scope = @scope AND project_id IS @projectId AND json_valid(provenance_json)
     AND json_extract(provenance_json, '$.sourceHash') = @sourceHash`;
const FIND_BY_HASH = `${findByHashIn("tessary_material")} UNION ${findByHashIn("tessary_missing_material")}`;
const MOVE_MISSING = `UPDATE tessary_missing_material
  SET name = @name, source_path = @sourcePath, provenance_json = json_set(provenance_json, '$.sourcePath', @plainPath)
  WHERE material_id = @materialId`;
