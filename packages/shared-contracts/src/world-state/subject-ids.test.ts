/*
 * Pins how subject names are normalised into slugs, ids and match keys, and how references are
 * built and parsed.
 */
import { expect, test } from "vitest";
import {
  createSubjectRef,
  parseSubjectRef,
  worldSubjectId,
  worldSubjectMatchKey,
  worldSubjectSlug,
  worldSubjectSlugKey,
} from "./subject-ids";

// Only prefixes of Latin letters are stripped, so "卷1:" stays. Runs of spaces and hyphens collapse
// into one hyphen, then those at the ends go.
test.each([
  [" Iron  Gate ", "iron-gate"],
  ["character:iron gate", "iron-gate"],
  ["a:b:c", "c"],
  ["卷1:铁门", "卷1:铁门"],
  ["- 铁 - 门 -", "铁-门"],
  ["   ", "unnamed"],
  [undefined, "unnamed"],
])("the slug of %j is %s", (name, slug) => {
  expect(worldSubjectSlug(name)).toBe(slug);
});

test("one subject written in several ways has one key", () => {
  expect(worldSubjectId(" Item ", "Iron  Gate")).toBe("item:iron-gate");
  expect(worldSubjectId("", "x")).toBe("entity:x");
  for (const name of ["iron_gate", "iron-gate", "Iron Gate", "item:iron-gate"]) {
    expect(worldSubjectMatchKey("item", name)).toBe("item:irongate");
    expect(worldSubjectSlugKey(name)).toBe("irongate");
  }
});

test("references lead back to their subject", () => {
  expect(parseSubjectRef(createSubjectRef("item:iron-gate"))).toBe("item:iron-gate");
  // A bare prefix names no subject.
  expect(parseSubjectRef("subject://")).toBeNull();
  expect(parseSubjectRef("item:iron-gate")).toBeNull();
});
