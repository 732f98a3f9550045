/*
 * Checks which anchors and quotes are chosen for a person, using texts built so that each
 * chapter's characters can be counted.
 */
import type { DeconEntity } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { factsOf } from "../../../../../../../tests/support/deconstruction-products";
import { collectCharacterMaterials } from "./character-materials";

const version = { materialRef: "", derivedHash: "" };
const person: DeconEntity = {
  ...version,
  canonicalName: "邱老六",
  type: "person",
  aliases: ["六爷"],
  mentions: [],
  audit: {},
};

test("shows a person from the first chapter to the last", async () => {
  const text = Array.from({ length: 30 }, (_, at) => `邱老六${at}`.padEnd(8)).join("");
  // Each chapter is exactly eight characters long and names the person twice, by name and by
  // alias, which gives 60 anchors in 30 chapters.
  const factsRows = Array.from({ length: 30 }, (_, chapterIndex) => {
    const place = { charStart: chapterIndex * 8, charEnd: chapterIndex * 8 + 8, paraStart: chapterIndex };
    const span = { ...place, chapterIndex, paraEnd: chapterIndex + 1 };
    const entities = ["邱老六", "六爷"].map((name) => ({ name, type: "person" as const, span }));
    return { ...version, chapterIndex, facts: factsOf({ entities }) };
  });
  const [material] = await collectCharacterMaterials([person], factsRows, text);
  // One quote per chapter at most, six in all: steps of 29 / 5 = 5.8 round to 0, 6, 12, 17, 23 and
  // 29.
  expect(material?.quotes.map((quote) => quote.trim())).toEqual([0, 6, 12, 17, 23, 29].map((at) => `邱老六${at}`));
  // The cap of 20 thins out the 60 anchors evenly and keeps the last chapter.
  expect([material?.anchors.length, material?.anchors.at(-1)?.chapterIndex]).toEqual([20, 29]);
});

// In the first text the name comes after the cut at 200 and is not shown, as there is no line to
// start from. In the second the alias at 9 follows the line break at 8, so the quote starts at 9.
test.each([
  ["the beginning of a long paragraph", `${"雨".repeat(250)}邱老六`, `${"雨".repeat(200)}……`],
  [
    "in a text without blank lines, the line that names the person",
    "第一章\n雨停了。\n六爷来了。\n走了。",
    "六爷来了。\n走了。",
  ],
])("shows of a passage %s", async (_, text, quote) => {
  const span = { chapterIndex: 0, charStart: 0, charEnd: text.length, paraStart: 0, paraEnd: 1 };
  const facts = factsOf({ entities: [{ name: "六爷", type: "person", span }] });
  const [material] = await collectCharacterMaterials([person], [{ ...version, chapterIndex: 0, facts }], text);
  expect(material?.quotes).toEqual([quote]);
});
