/*
 * Checks that edits of texts, numbers and chips return a whole new card, or undefined when nothing
 * changes. Each table row sets the result of an edit beside the top-level keys in which it should
 * differ from the fixture.
 */
import { expect, test } from "vitest";
import { addChipValue, commitNumberField, commitTextField, removeChipValue, setCardDetails } from "./card-paths";

/**
 * Some values do not suit their field: the 7 is gone from `aliases` once a chip is removed, and
 * the list at `own` is replaced when a path leads through it.
 */
const card = { id: "a", voice: { speechStyle: "慢" }, basics: { aliases: ["阿砚", 7], age: 17, race: " " }, own: [1] };

test.each([
  ["trims what is typed", commitTextField(card, "voice.speechStyle", " 快 "), { voice: { speechStyle: "快" } }],
  ["nothing for the same text", commitTextField(card, "voice.speechStyle", "慢 "), undefined],
  ["the record around a cleared text stays", commitTextField(card, "voice.speechStyle", " "), { voice: {} }],
  ["nothing to clear", commitTextField(card, "summary", " "), undefined],
  ["builds the records on the way", commitTextField(card, "secrets.truth", "细作"), { secrets: { truth: "细作" } }],
  ["a list in the way gives way", commitTextField(card, "own.x", "1"), { own: { x: "1" } }],
  ["a known item", addChipValue(card, "basics.aliases", " 阿砚 "), undefined],
  ["a new item", addChipValue(card, "tags", "灯"), { tags: ["灯"] }],
  [
    "the last item leaves a list",
    removeChipValue(card, "basics.aliases", "阿砚"),
    { basics: { ...card.basics, aliases: [] } },
  ],
  ["the same number", commitNumberField(card, "basics.age", 17), undefined],
  [
    "a removed number",
    commitNumberField(card, "basics.age", undefined),
    { basics: { aliases: ["阿砚", 7], race: " " } },
  ],
  ["no number where none is stored", commitNumberField(card, "basics.race", undefined), undefined],
])("%s", (_, edited, difference) => {
  // The merge is shallow, so a row gives the full new value of each top-level key it names. An
  // undefined difference stays undefined.
  expect(edited).toEqual(difference && { ...card, ...difference });
});

test("details without an entry are removed", () => {
  expect(setCardDetails({ id: "a", details: { x: 1 } }, {})).toEqual({ id: "a" });
});
