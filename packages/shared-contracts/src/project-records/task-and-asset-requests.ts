import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";

// What the page asks the main process to store in the project's task history and image library.

export const taskStatusSchema = z.enum(["queued", "running", "completed", "failed"]);
export type TaskStatus = z.infer<typeof taskStatusSchema>;

/** A task that is already stored changes only its status, its error message and its output. */
export const taskUpsertSchema = z.object({
  taskId: nonEmptyText,
  projectId: nonEmptyText,
  taskType: nonEmptyText,
  name: nonEmptyText,
  status: taskStatusSchema,
  errorMessage: z.string().optional(),
  /** The task's result, written as JSON text. */
  outputPayload: z.string().optional(),
});
export type TaskUpsert = z.infer<typeof taskUpsertSchema>;

/** A task as it is stored. Times are in UTC, to the second: "2026-01-31 08:00:00". */
export type TaskRecord = TaskUpsert & { createdAt: string; updatedAt: string };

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
