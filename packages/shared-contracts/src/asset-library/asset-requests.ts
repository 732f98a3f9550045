import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

// What the page asks the main process to store in the project's image library.

/** An asset that is already stored takes every value from here, absent ones included. */
export const assetUpsertSchema = z.object({
  assetId: nonEmptyText,
  projectId: nonEmptyText,
  assetType: nonEmptyText,
  assetName: nonEmptyText,
  assetGroup: z.string().optional(),
  assetStatus: z.string().optional(),
  /** Relative to the project folder. */
  relativePath: nonEmptyText,
  sourceTaskId: z.string().optional(),
  summary: z.string().optional(),
});
export type AssetUpsert = z.infer<typeof assetUpsertSchema>;

/** An asset as it is stored. */
export type AssetRecord = AssetUpsert & {
  /** Empty for an asset that the author has not filed anywhere. */
  assetGroup: string;
  assetStatus: string;
  /** Counts how often the asset was written. */
  version: number;
  /** In UTC, to the second. */
  updatedAt: string;
};

/** Only the fields given change. */
export const assetUpdateSchema = z.object({
  projectId: nonEmptyText,
  assetId: nonEmptyText,
  fields: z.object({
    assetName: z.string().optional(),
    assetGroup: z.string().optional(),
    summary: z.string().optional(),
    assetStatus: z.string().optional(),
  }),
});
export type AssetUpdate = z.infer<typeof assetUpdateSchema>;

export const assetDeleteSchema = z.object({
  projectId: nonEmptyText,
  assetId: nonEmptyText,
});
export type AssetDelete = z.infer<typeof assetDeleteSchema>;
