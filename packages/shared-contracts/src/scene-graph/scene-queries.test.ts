/*
 * Runs the scene and line queries against one small graph, comparing ids where membership matters
 * and serialised text where the choice and order of fields matter. The three scenes differ in how
 * they are placed: by `episodeId` plus spans, by `episodeId` alone, and not at all.
 */
import { expect, test } from "vitest";
import { sketchGraph } from "../../../../tests/support/sketch-graph";
import {
  linesByAssetRef,
  scenesByAssetRef,
  scenesByLine,
  scenesForPrompt,
  scenesOfEpisode,
  selectScenesForEpisode,
} from "./scene-queries";

const graph = sketchGraph({
  scenes: {
    late: {
      episodeId: "e2",
      storyTime: 9,
      presentationSpans: [
        { episodeId: "e3", pos: 0 },
        { episodeId: "e4", pos: 0 },
      ],
    },
    early: { episodeId: "e2", storyTime: 1, title: "雨夜", summary: "她走了", assetRefs: ["hero"], lineTags: ["love"] },
    loose: {},
  },
  lines: { love: { thread_ref: "heroine" }, war: { thread_ref: "hero", phase_ref: "p1" } },
});
const ids = (records: { id: string }[]) => records.map((record) => record.id);

test("a scene belongs to every episode that it is published in", () => {
  expect(ids(selectScenesForEpisode(graph, "e2"))).toEqual(["late", "early"]);
  expect(ids(selectScenesForEpisode(graph, "e3"))).toEqual(["late"]);
  expect(ids(selectScenesForEpisode(graph, "e4"))).toEqual(["late"]);
  expect(selectScenesForEpisode(graph, "e9")).toEqual([]);
});

test("scenes and lines are found by card and line, and a line only by its own anchor", () => {
  expect(ids(scenesByAssetRef(graph, "hero"))).toEqual(["early"]);
  expect(ids(scenesByLine(graph, "love"))).toEqual(["early"]);
  // `love` is anchored on "heroine", so a match by substring would find it too, as would one
  // through the cards of its scene `early`.
  expect(ids(linesByAssetRef(graph, "hero"))).toEqual(["war"]);
  // Each query treats a missing graph, a missing id and an empty id as no match instead of
  // throwing.
  for (const query of [selectScenesForEpisode, scenesByAssetRef, scenesByLine, linesByAssetRef]) {
    expect([...query(undefined, "e2"), ...query(graph, undefined), ...query(graph, "")]).toEqual([]);
  }
});

test("a selection reads the same in every prompt", () => {
  // Text is compared because `toEqual` ignores key order; title, summary and `assetRefs` are left
  // out of this selection.
  expect(JSON.stringify(selectScenesForEpisode(graph, "e2")[1])).toBe(
    '{"id":"early","role":"normal","lineTags":["love"],"storyTime":1,"presentationOrder":{"chapter":0,"pos":0},"episodeId":"e2"}',
  );
  // The null among the cards does not keep the hero's name from being found.
  const [, told] = scenesForPrompt(scenesOfEpisode(graph, "e2"), [null, { id: "hero", name: "柳三娘" }]);
  expect(told).toMatchObject({ id: "early", title: "雨夜", summary: "她走了", cast: [{ id: "hero", name: "柳三娘" }] });
  expect(JSON.stringify(linesByAssetRef(graph, "hero")[0])).toBe(
    '{"id":"war","name":"war","topology_role":"converging","thread_ref":"hero"}',
  );
});
