import type { DeconEntity } from "@tessary/shared-contracts";
import { expect, test } from "vitest";
import { factsOf } from "../../../../../../../tests/support/deconstruction-products";
import { collectCharacterMaterials } from "./character-materials";

const version = { materialRef: "", derivedHash: "" };

test.each([
  ["the beginning of a long paragraph", `${"雨".repeat(250)}邱老六`, `${"雨".repeat(200)}……`],
  [
    "in a text without blank lines, the line that names the person",
    "第一章\n雨停了。\n六爷来了。\n走了。",
    "六爷来了。\n走了。",
  ],
])("shows of a passage %s", async (_, text, quote) => {
  const person: DeconEntity = {
    ...version,
    canonicalName: "邱老六",
    type: "person",
    aliases: ["六爷"],
    mentions: [],
    audit: {},
  };
  const span = { chapterIndex: 0, charStart: 0, charEnd: text.length, paraStart: 0, paraEnd: 1 };
  const facts = factsOf({ entities: [{ name: "六爷", type: "person", span }] });
  const [material] = await collectCharacterMaterials([person], [{ ...version, chapterIndex: 0, facts }], text);
  expect(material?.quotes).toEqual([quote]);
});
