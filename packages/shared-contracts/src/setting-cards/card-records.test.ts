/*
 * Feeds plain objects to the card schemas to fix three things: which defaults are filled in, which
 * fields survive parsing, and where an error is reported. Type names come from the enum's own
 * options, so a type added there is tested without a change here.
 */
import { expect, test } from "vitest";
import { assetCardSchema, assetCardsSchema, assetCardTypeSchema } from "./card-records";

test("a card of any type needs only its id, name and type, and gets the common defaults", () => {
  for (const type of assetCardTypeSchema.options) {
    expect(assetCardSchema.parse({ id: "c1", name: "沈砚", type })).toEqual({
      id: "c1",
      name: "沈砚",
      tags: [],
      relationships: [],
      sourceRefs: [],
      status: "draft",
      type,
    });
  }
});

test("a card keeps what its own type defines, and free details whole", () => {
  const card = {
    id: "c1",
    name: "雾港",
    type: "location",
    details: { 潮汐: [{ 涨: 6, 落: null }] },
    basics: { type: "浮空渡口", scale: "" },
    ecology: null,
    landmarks: [],
  };
  // Three strangers to a location: a group of character cards, a made-up switch, and a member that
  // the location's basics do not have. Spreading the old basics keeps type and scale, which the
  // comparison below still expects.
  const foreign = { personality: { coreTraits: ["冷"] }, locked: true, basics: { ...card.basics, mood: "湿" } };
  expect(assetCardSchema.parse({ ...card, ...foreign })).toMatchObject(card);
  expect(Object.keys(assetCardSchema.parse({ ...card, ...foreign }))).not.toContain("personality");
  expect(assetCardSchema.parse({ ...card, ...foreign })).not.toHaveProperty("basics.mood");
});

// Each row gives a title, the fields laid over a good character, and the path of the error within
// that card.
test.each([
  ["a type that does not exist", { type: "image" }, ["type"]],
  ["no type", { type: undefined }, ["type"]],
  ["null where a default would apply", { tags: null }, ["tags"]],
  ["null for a list beside the groups", { type: "location", landmarks: null }, ["landmarks"]],
  ["null inside a group", { basics: { aliases: null } }, ["basics", "aliases"]],
  ["a number for a text", { basics: { age: 17 } }, ["basics", "age"]],
  ["a text for a list", { type: "visual_motif", narrativeFunction: "伏笔" }, ["narrativeFunction"]],
  ["a text for a switch", { type: "golden_finger", basics: { unique: "true" } }, ["basics", "unique"]],
  ["an elasticity above 1", { personality: { emotionElasticity: 1.01 } }, ["personality", "emotionElasticity"]],
  ["a relation to nobody", { relationships: [{ targetId: "", relationType: "" }] }, ["relationships", 0, "targetId"]],
])("%s refuses the list and names the field", (_, fault, path) => {
  const good = { id: "c1", name: "沈砚", type: "character" };
  const parsed = assetCardsSchema.safeParse([good, { ...good, ...fault }]);
  // The faulty card comes second, so each path starts with 1: an age of 17 gives [1, "basics",
  // "age"]. Comparing the full array also proves that one fault raises exactly one issue.
  expect(parsed.error?.issues.map((issue) => issue.path)).toEqual([[1, ...path]]);
});
