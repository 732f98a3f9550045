/*
 * Checks how much of a project document survives when entries in it break the schema, and how the
 * losses are named. Three of the tests pass through YAML text, as a stored file does, and one
 * calls keepValidParts directly to see its `loss`. They all start from the same valid sample of
 * three chapters.
 */
import { expect, it } from "vitest";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { keepValidParts } from "./keep-valid-parts";
import { readDocument } from "./read-document";
import { writeYaml } from "./yaml-text";

const document = sampleDocument({ chapters: 3 });
const { asset_cards: cards = [], novel } = document;
const [first, second, third] = novel!.chapters;

/**
 * Each change replaces a whole top-level field of the sample.
 */
function open(changes: object) {
  const reading = readDocument(writeYaml({ ...document, ...changes }));
  if (!reading || !("document" in reading)) throw new Error("refused");
  return reading;
}

it("leaves out one card without a name, and says which", () => {
  const { document: opened, damage } = open({ asset_cards: [...cards, { id: "灯塔", type: "location" }] });
  expect(opened).toEqual(document);
  expect(damage).toContain(`asset_cards › 第 ${cards.length + 1} 项（灯塔）`);
});

it("leaves out as little as possible", () => {
  // Status and word count go alone, since a chapter can do without them. A chapter without an id
  // goes whole, and its bad sort_order is then not named as well.
  const chapters = [
    { ...first, status: "wip", word_count: -1 },
    { title: "没有编号", sort_order: "x" },
    null,
    { ...second, sections: [{ id: "s1" }, ...second!.sections] },
    third,
  ];
  const changes = {
    novel: { chapters, story_decisions: "none" },
    scene_graph: [],
    field_metadata: { outline_v2: {} },
    meta: { ...document.meta, genre: 5, created_at: "yesterday" },
    storyboard: null,
  };
  const { document: opened, damage = "" } = open(changes);
  const { status, word_count, ...kept } = first!;
  expect(opened.novel?.chapters).toEqual([kept, second, third]);
  expect(opened.meta).toMatchObject({ id: document.meta.id, name: document.meta.name });
  expect(opened).toMatchObject({ asset_cards: cards, storyboard: { shots: [] } });
  expect(opened.field_metadata).toEqual({});
  // The names count places as they were before the gaps closed, so `second` is item 4. The null
  // chapter and null storyboard held nothing and are not named. Nine names stay below the limit of
  // ten, so no total follows them.
  expect(damage.split("：")[1]?.split("、").sort()).toEqual(
    [
      "meta › genre",
      "meta › created_at",
      "novel › chapters › 第 1 项 › status",
      "novel › chapters › 第 1 项 › word_count",
      "novel › chapters › 第 2 项（没有编号）",
      "novel › chapters › 第 4 项 › sections › 第 1 项（s1）",
      "novel › story_decisions",
      "scene_graph",
      "field_metadata › outline_v2",
    ].sort(),
  );
});

it("calls nothing a loss that holds nothing or is only written in an older way", () => {
  const chapters = [{ ...first, summary: null, generated_at: "2024-05-01 10:20:30" }, null];
  // keepValidParts changes what it is given, and the sample is shared.
  const stored = { ...structuredClone(document), novel: { chapters } };
  const { document: opened, loss } = keepValidParts(stored);
  expect(loss).toBeUndefined();
  expect(opened.novel?.chapters).toMatchObject([{ generated_at: "2024-05-01T10:20:30Z" }]);
});

it("names what it does not know, which the next save will drop", () => {
  const novel = { chapters: [{ ...first, mood: "冷" }] };
  expect(open({ promise_registery: { promises: [] }, novel }).unknownParts?.sort()).toEqual([
    "novel.chapters.0.mood",
    "promise_registery",
  ]);
  expect(open({}).unknownParts).toEqual([]);
});
