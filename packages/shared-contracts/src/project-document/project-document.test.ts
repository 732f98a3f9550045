/*
 * Parses plain objects with the schemas of the project document, its field metadata and its
 * patches, and checks both what is refused and what comes out. `smallest` is the valid base to
 * which cases add the keys they are about. Key order is compared separately, since `toEqual`
 * ignores the order of an object's keys.
 */
import { expect, test } from "vitest";
import { creativeFieldKeySchema, FIELD_TO_KEY, fieldMetadataSchema } from "./creative-fields";
import { fieldPatchEntrySchema, patchFieldSchema, storySyncApplyRequestSchema } from "./field-patches";
import { projectDocumentSchema, projectIdSchema } from "./project-document";

const meta = {
  id: "0f8fad5b",
  name: "长夜",
  type: "novel",
  version: 1,
  created_at: "2025-03-01T08:30:00.000Z",
  updated_at: "2025-03-01T08:30:00Z",
};
const smallest = { meta, storyboard: { shots: [] } };
/**
 * Undefined for a valid document; an issue inside a list shows its index, as in
 * `novel.chapters.0`.
 */
const wrongPlaces = (document: unknown) =>
  projectDocumentSchema.safeParse(document).error?.issues.map(({ path }) => path.join("."));

test("the smallest document holds its meta and an empty storyboard, and gains nothing by being read", () => {
  // Entries are compared because `toEqual` on the objects would overlook a changed key order and
  // keys set to undefined.
  expect(Object.entries(projectDocumentSchema.parse(smallest))).toEqual(Object.entries(smallest));
});

test("a document is refused with the place of everything that is wrong", () => {
  expect(wrongPlaces({ meta })).toEqual(["storyboard"]);
  // Issues come in the schema's key order. The `sort_order` of -1 is not among them, since it
  // needs only to be an integer.
  expect(
    wrongPlaces({
      ...smallest,
      meta: { ...meta, type: "poem", version: 1.5, created_at: "2025-03-01 08:30:00" },
      novel: {
        chapters: [
          { id: "c1", title: "雨", sort_order: -1, sections: [{ id: "s1", sort_order: 0, content_file: "" }] },
        ],
      },
      growth_curve: [{ character_id: "c1" }],
      asset_cards: [{ type: "prop", id: "p1" }],
    }),
  ).toEqual([
    "meta.type",
    "meta.version",
    "meta.created_at",
    "novel.chapters.0.sections.0.content_file",
    "growth_curve.0.start_state",
    "asset_cards.0.name",
  ]);
});

test("metadata may exist for some fields only, under the fields' own keys and in stored order", () => {
  const written = { version: 3, source: "agent" };
  const read = projectDocumentSchema.parse({ ...smallest, field_metadata: { scene_graph: written, outline: written } });
  expect(Object.keys(read.field_metadata ?? {})).toEqual(["scene_graph", "outline"]);
  expect(read.field_metadata?.outline).toEqual({ ...written, locked: false, dependsOn: [], stale: false });
  // An object schema drops unknown keys, but this record refuses them, and the issue is placed at
  // the record itself.
  expect(wrongPlaces({ ...smallest, field_metadata: { outline_v2: written } })).toEqual(["field_metadata"]);
});

test("retired keys are dropped at every level and lists that are missing are filled in", () => {
  // `smallest` is spread last, so `meta` comes after the other keys in the input; the order read
  // back is the schema's.
  const read = projectDocumentSchema.parse({
    foreshadow_registry: {},
    outline: {},
    assets: {},
    novel: { chapters: [{ id: "c1", title: "雨", sort_order: 1, content_file: "old.md" }] },
    ...smallest,
  });
  expect(read).toEqual({
    ...smallest,
    novel: { chapters: [{ id: "c1", title: "雨", sort_order: 1, sections: [] }] },
    assets: { characters: [], locations: [], props: [] },
  });
  expect(Object.keys(read)).toEqual(["meta", "novel", "storyboard", "assets"]);
});

test("every creative field has its place in the document", () => {
  expect(Object.keys(projectDocumentSchema.shape)).toEqual(expect.arrayContaining(Object.values(FIELD_TO_KEY)));
  // `outline_v2` is a place in the document, not a key that patches or metadata may use.
  expect(creativeFieldKeySchema.safeParse(FIELD_TO_KEY.outline).success).toBe(false);
});

// The case with a newline is refused because `$` without the `m` flag matches only at the very end
// of the string.
test.each([
  ["00420", true],
  ["100000", false],
  ["1234", false],
  ["0001a", false],
  ["00001\n", false],
])("%j as a registry number: %s", (number, accepted) => {
  expect(projectIdSchema.safeParse(number).success).toBe(accepted);
});

test("patches reach creative fields and three further targets", () => {
  const patch = { field: "outline", action: "delete", fieldVersion: 2, generatedBy: "outline_update" };
  expect(fieldPatchEntrySchema.parse({ ...patch, note: "extra" })).toEqual(patch);
  expect(patchFieldSchema.options.slice(-3)).toEqual(["overview", "chapter_candidate", "story_decisions"]);
  const wrong = [{ action: "replace" }, { generatedBy: "" }, { field: "outline_v2" }, { fieldVersion: -1 }];
  // The valid patch beside each wrong one shows that a single bad entry refuses the whole request.
  for (const change of wrong) {
    const request = { runId: "run", patches: [patch, { ...patch, ...change }] };
    expect(storySyncApplyRequestSchema.safeParse(request).success).toBe(false);
  }
  expect(storySyncApplyRequestSchema.safeParse({ runId: "run", patches: [] }).success).toBe(false);
});

test("metadata times are written in UTC", () => {
  const syncedAt = (lastSyncedAt: string) =>
    fieldMetadataSchema.safeParse({ version: 0, source: "sync", lastSyncedAt }).success;
  expect(["2025-03-01T08:30:00Z", "2025-03-01T08:30:00.123Z"].every(syncedAt)).toBe(true);
  // An offset is refused even though it names a definite moment.
  expect(["2025-03-01 08:30:00", "2025-03-01T08:30:00+08:00"].some(syncedAt)).toBe(false);
});
