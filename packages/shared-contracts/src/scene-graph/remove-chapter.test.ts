/*
 * Removes the second of four chapters from a graph with one scene for each way of being tied to a
 * chapter, and checks episodes and scenes after the actions are applied.
 */
import { expect, it } from "vitest";
import { applyEpisodeActions, episodeOutlineSchema } from "../story-planning/episode-outlines";
import { PENDING_CHAPTER_SENTINEL } from "./insert-chapter";
import { buildRemoveChapterActions } from "./remove-chapter";
import { applySceneGraphActions } from "./scene-actions";
import { sceneGraphSchema } from "./scene-records";

it("closes the gap that a chapter leaves, and lets its scenes wait", () => {
  const episodes = [0, 1, 2, 3].map((index) => episodeOutlineSchema.parse({ id: `ep-${index}`, index, title: "章" }));
  const scene = (id: string, chapter: number, more = {}) => ({
    id,
    storyTime: 0,
    presentationOrder: { chapter, pos: 4 },
    ...more,
  });
  const spans = (...ids: string[]) => ({ presentationSpans: ids.map((episodeId) => ({ episodeId, pos: 0 })) });
  // `own` belongs to the chapter by number alone, `named` by its episode and `wide` by one of two
  // spans. `before`, `behind` and `waiting` belong elsewhere.
  const graph = sceneGraphSchema.parse({
    nodes: [
      scene("before", 0),
      scene("own", 1),
      scene("named", 1, { episodeId: "ep-1" }),
      scene("wide", 1, spans("ep-1", "ep-2")),
      scene("behind", 3, { episodeId: "ep-3" }),
      scene("waiting", PENDING_CHAPTER_SENTINEL),
    ],
  });
  const removal = buildRemoveChapterActions(graph.nodes, episodes, { id: "ep-1", index: 1 });
  expect(applyEpisodeActions(episodes, removal.episodeActions)).toMatchObject([
    { id: "ep-0", index: 0 },
    { id: "ep-2", index: 1 },
    { id: "ep-3", index: 2 },
  ]);
  const { nodes } = sceneGraphSchema.parse(applySceneGraphActions(graph, removal.sceneActions));
  // `wide` keeps chapter 1, which is now the index of `ep-2`, the episode that still tells it.
  // `behind` follows `ep-3` from 3 to 2.
  expect(nodes.map(({ id, presentationOrder: { chapter } }) => [id, chapter])).toEqual([
    ["before", 0],
    ["own", PENDING_CHAPTER_SENTINEL],
    ["named", PENDING_CHAPTER_SENTINEL],
    ["wide", 1],
    ["behind", 2],
    ["waiting", PENDING_CHAPTER_SENTINEL],
  ]);
  // A waiting scene must not go on naming the removed episode.
  expect(nodes[2]?.episodeId).toBeUndefined();
  expect(nodes[3]?.presentationSpans).toEqual([{ episodeId: "ep-2", pos: 0 }]);
});
