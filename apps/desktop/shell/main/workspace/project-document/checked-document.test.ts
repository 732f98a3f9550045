/*
 * Compares the quick ways of checking and writing a document with the slow ones, which take every
 * field as new. The tests share one sealed document and make changed copies of it, so that most
 * parts are the same objects and can be skipped or copied.
 */
import { expect, it } from "vitest";
import { sampleDocument } from "../../../../../../tests/support/sample-project";
import { checkDocument, documentTexts, writeDocument } from "./checked-document";
import { writeYaml } from "./yaml-text";

const document = checkDocument(sampleDocument({ chapters: 12 }));
const textOf = (changed: typeof document) => Buffer.from(writeDocument(checkDocument(changed))).toString();

it("writes a changed document as if every field were new", () => {
  expect(textOf(document)).toBe(writeYaml(document));
  const { novel, world_setting, ...others } = document;
  const changed = { ...others, novel: { ...novel, chapters: novel?.chapters.toReversed() ?? [] } };
  // The clone shares no object with the sealed document, so nothing in it is taken for checked.
  expect(textOf(changed)).toBe(writeYaml(checkDocument(structuredClone(changed))));
  // The spread put `novel` last; the schema's order brings it back behind `meta`.
  expect(Object.keys(checkDocument(changed)).slice(0, 2)).toEqual(["meta", "novel"]);
});

it("takes a checked field for checked only in its own place", () => {
  const { meta, storyboard, emotion_curve } = document;
  expect(() => checkDocument({ ...document, pacing_curve: emotion_curve as never })).toThrow("pacing_curve");
  expect(() => checkDocument({ meta } as typeof document)).toThrow("storyboard");
  expect(() => checkDocument({ storyboard } as typeof document)).toThrow("meta");
});

it("checks only what is new, and says of it where it stands", () => {
  const scene_graph = document.scene_graph ?? { nodes: [], edges: [], lines: [], art_overrides: [] };
  const { nodes } = scene_graph;
  const withNodes = (changed: unknown[]) =>
    ({ ...document, scene_graph: { ...scene_graph, nodes: changed } }) as typeof document;
  const renamed = { ...nodes[3], title: "雨夜", unknown: 1 };
  const changed = checkDocument(withNodes([...nodes.slice(4), renamed, ...nodes.slice(0, 3)]), document);
  const { unknown: _dropped, ...scene } = renamed;
  expect(changed.scene_graph?.nodes).toEqual([...nodes.slice(4), scene, ...nodes.slice(0, 3)]);
  // Scenes can be copied here because the first test wrote `document`, which left the text of its
  // fields in memory.
  expect(Buffer.concat(documentTexts(changed, document)).toString()).toBe(writeYaml(structuredClone(changed)));
  // The short check sees the new scene alone, at place 0. Its place in the full list comes from
  // the second check, over the whole value.
  expect(() => checkDocument(withNodes([...nodes, { id: "" }]), document)).toThrow(`${nodes.length},`);
});
