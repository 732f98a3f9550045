/*
 * Pins how older provenance records parse: keys with a default may be missing and come back as
 * null.
 */
import { expect, test } from "vitest";
import { MATERIAL_DESCRIPTION_MAX_CHARS, materialProvenanceSchema } from "./material-records";

const stored = {
  medium: "other",
  tier: "original",
  sourcePath: "materials/夜航船.txt",
  via: "file",
  extractor: "text",
  ingestedAt: "2026-01-02T03:04:05.000Z",
  author: "张岱",
  lang: null,
  originDate: null,
};

test("a provenance stored before materials had a description and an address still reads", () => {
  expect(materialProvenanceSchema.parse(stored)).toEqual({ ...stored, description: null, url: null });
  // `author` may be null but has no default, so leaving out the key is refused.
  const { author: _, ...anonymous } = stored;
  expect(materialProvenanceSchema.safeParse(anonymous).success).toBe(false);
  // 2001 UTF-16 units, one past the limit.
  const description = "长".repeat(MATERIAL_DESCRIPTION_MAX_CHARS + 1);
  expect(materialProvenanceSchema.safeParse({ ...stored, description }).success).toBe(false);
});
