/*
 * Reads and writes the `project_assets` table, where a row belongs to a project and holds a
 * picture's path relative to the project folder. Saving replaces a whole record, updating changes
 * only the fields given, and moving rewrites paths for a file or all that lies under a folder. No
 * method touches the files or the index; callers bring the index up to date, for which a move
 * answers the ids concerned.
 */
import { parse } from "node:path";
import type { AssetDelete, AssetRecord, AssetUpdate, AssetUpsert } from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { storeForProject } from "../../ground/database/store-for-project";
import { withoutNulls } from "../../ground/database/without-nulls";

export type AssetRecords = ReturnType<typeof createAssetRecords>;

/** What is known about the pictures of each project. The pictures themselves are files of the project. */
export function createAssetRecords({ getDb, transaction }: Pick<StoryDatabase, "getDb" | "transaction">) {
  return {
    /** By group, then by name. */
    listAssets: (projectId: string): AssetRecord[] =>
      getDb()
        .prepare<[string], AssetRecord>(
          `SELECT asset_id AS assetId, project_id AS projectId, asset_type AS assetType, asset_name AS assetName,
             asset_group AS assetGroup, asset_status AS assetStatus, relative_path AS relativePath,
             source_task_id AS sourceTaskId, summary, version, updated_at AS updatedAt
           FROM project_assets WHERE project_id = ? ORDER BY asset_group, asset_name`,
        )
        .all(projectId)
        .map(withoutNulls),

    /** A stored asset takes every value from here, absent ones included. */
    upsertAsset({ assetGroup = "", assetStatus = "active", sourceTaskId, summary, ...asset }: AssetUpsert): void {
      const insert = getDb().prepare(
        `INSERT INTO project_assets (asset_id, project_id, asset_type, asset_name, asset_group, asset_status,
           relative_path, source_task_id, summary)
         VALUES (@assetId, @projectId, @assetType, @assetName, @assetGroup, @assetStatus,
           @relativePath, @sourceTaskId, @summary)
         ON CONFLICT (project_id, asset_id) DO UPDATE SET asset_type = excluded.asset_type,
           asset_name = excluded.asset_name, asset_group = excluded.asset_group,
           asset_status = excluded.asset_status, relative_path = excluded.relative_path,
           source_task_id = excluded.source_task_id, summary = excluded.summary,
           version = version + 1, updated_at = datetime('now')`,
      );
      // Names `sourceTaskId` and `summary` even when they are undefined, because the statement has
      // a parameter for each.
      const record = { ...asset, assetGroup, assetStatus, sourceTaskId, summary };
      storeForProject(asset.projectId, () => insert.run(record));
    },

    updateAsset({ projectId, assetId, fields }: AssetUpdate): void {
      const { assetName, assetGroup, summary, assetStatus } = fields;
      // Returns before the statement, which would otherwise set `updated_at` without any change.
      if ([assetName, assetGroup, summary, assetStatus].every((value) => value === undefined)) return;
      // A field left out arrives as null, and COALESCE then keeps the stored value. An empty
      // string is not null and does replace it. The version stays as it is.
      getDb()
        .prepare(
          `UPDATE project_assets SET asset_name = COALESCE(@assetName, asset_name),
             asset_group = COALESCE(@assetGroup, asset_group), summary = COALESCE(@summary, summary),
             asset_status = COALESCE(@assetStatus, asset_status), updated_at = datetime('now')
           WHERE project_id = @projectId AND asset_id = @assetId`,
        )
        .run({ projectId, assetId, assetName, assetGroup, summary, assetStatus });
    },

    /**
     * For a file or folder that got another name. A picture that was called like its file takes the new name as well.
     * Answers the records that have changed, and those of deleted pictures that were in the way.
     */
    moveAssets: (projectId: string, from: string, to: string): string[] =>
      transaction((db) => {
        // The names come without folder or extension: assets/images/hero.png gives hero.
        const values = { projectId, from, to, formerName: parse(from).name, name: parse(to).name };
        // `place` is the name of a parameter, not a path. The slash added to both sides makes the
        // match end at a whole segment: assets/images/人物 covers itself and 人物/hero.png, but not 人物
        // 2/hero.png. Comparing with substr also keeps % and _ in file names from acting as
        // wildcards, as they would with LIKE.
        const isAtOrUnder = (place: string) =>
          `project_id = @projectId AND substr(relative_path || '/', 1, length(${place}) + 1) = ${place} || '/'`;
        const change = (statement: string) =>
          db.prepare<[typeof values], string>(`${statement} RETURNING asset_id`).pluck().all(values);
        return [
          ...change(`DELETE FROM project_assets WHERE ${isAtOrUnder("@to")}`),
          ...change(
            `UPDATE project_assets SET relative_path = @to || substr(relative_path, length(@from) + 1),
               asset_name = iif(relative_path = @from AND asset_name = @formerName, @name, asset_name)
             WHERE ${isAtOrUnder("@from")}`,
          ),
        ];
      }),

    deleteAsset({ projectId, assetId }: AssetDelete): void {
      getDb().prepare("DELETE FROM project_assets WHERE project_id = ? AND asset_id = ?").run(projectId, assetId);
    },
  };
}
