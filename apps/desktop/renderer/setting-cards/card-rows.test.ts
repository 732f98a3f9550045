/*
 * Follows one stored list through the code that turns it into rows, edits it, searches, groups and
 * picks from it. The rows leave out what cannot be shown, while the edits work on the stored list
 * itself.
 */
import { expect, test } from "vitest";
import { removeCardById, replaceCardById } from "./card-list-edits";
import { cardTier, coerceAssetCards, effectiveTypeFilter, groupCards, shownCard } from "./card-rows";

/**
 * Three entries make no row: the bare string, the card with an empty name and the second "a". The
 * type "item" is not a known one, so "c" is grouped under "other".
 */
const stored = [
  { id: "a", name: "沈砚", type: "character", tags: ["守灯人"] },
  "a",
  { id: "b", name: "", type: "character" },
  { id: "a", name: "另一个", type: "rule" },
  { id: "c", name: "Lamp", type: "item", summary: "Old OIL" },
  { id: "d", name: "灯塔", type: "location", tier: "Core" },
];
const rows = coerceAssetCards(stored);

test("what cannot be shown stays stored", () => {
  expect(rows.map(({ id, name }) => id + name)).toEqual(["a沈砚", "cLamp", "d灯塔"]);
  const renamed = { id: "a", name: "沈郎" };
  expect(replaceCardById(stored, renamed)).toEqual([renamed, ...stored.slice(1)]);
  expect(replaceCardById(stored, { id: "gone" })).toBeUndefined();
  // Removal takes both cards with this id, whereas replacement changes only the first. The string
  // "a" stays, since only records have an id.
  expect(removeCardById(stored, "a")).toEqual([stored[1], stored[2], stored[4], stored[5]]);
});

test("cards are found by name, summary and tag, and grouped by type", () => {
  const found = (query: string, filter: Parameters<typeof groupCards>[1] = "all") =>
    groupCards(rows, filter, query).map((group) => `${group.key}:${group.rows.map(({ id }) => id)}`);
  expect(found(" ")).toEqual(["character:a", "location:d", "other:c"]);
  expect(found(" oil")).toEqual(["other:c"]);
  expect(found("守灯")).toEqual(["character:a"]);
  expect(found("守灯", "other")).toEqual([]);
});

test("a filter without cards and a selection without a card fall back", () => {
  // The only "rule" card is the hidden duplicate, so that filter falls back to "all".
  expect([effectiveTypeFilter("rule", rows), effectiveTypeFilter("other", rows)]).toEqual(["all", "other"]);
  expect([shownCard(rows, "gone")?.id, shownCard(rows, null), shownCard(rows, "d")?.id]).toEqual(["a", undefined, "d"]);
});

test("the type gives the tier, unless the card says it", () => {
  expect(rows.map((row) => cardTier(row))).toEqual([
    { tier: "core", isExplicit: false },
    { tier: "micro", isExplicit: false },
    { tier: "micro", isExplicit: false },
  ]);
});
