/*
 * Runs sample requests through the asset schemas and looks only at whether each parse succeeds.
 */
import { expect, test } from "vitest";
import { assetUpdateSchema, assetUpsertSchema } from "./asset-requests";

// An empty `assetGroup` passes because the optional fields are plain strings, while `fields`
// itself must be present.
test("an image without a file, or a change without fields, is refused before it reaches the database", () => {
  const asset = { assetId: "a1", projectId: "1", assetType: "image", assetName: "封面", relativePath: "" };
  expect(assetUpsertSchema.safeParse(asset).success).toBe(false);
  expect(assetUpdateSchema.safeParse({ projectId: "1", assetId: "a1" }).success).toBe(false);
  expect(assetUpdateSchema.safeParse({ projectId: "1", assetId: "a1", fields: { assetGroup: "" } }).success).toBe(true);
});
