/*
 * Checks how a new chapter is fitted in: which episodes and scenes move, which scenes are also
 * told in it, and which id it may take. The first case plays both action lists onto real records,
 * the second reads the spans straight from the action, and the third tests `newEpisodeId` alone.
 */
import { expect, it } from "vitest";
import { applyEpisodeActions, episodeOutlineSchema } from "../story-planning/episode-outlines";
import { buildInsertChapterActions, newEpisodeId } from "./insert-chapter";
import { applySceneGraphActions } from "./scene-actions";
import { sceneGraphSchema } from "./scene-records";

it("makes room for a chapter, in the part of the outline that it is put into", () => {
  const episodes = [0, 1, 2, 3].map((index) =>
    episodeOutlineSchema.parse({ id: `ep-${index + 1}`, index, title: "章", phase_ref: index < 2 ? "卷一" : "卷二" }),
  );
  const scene = (id: string, chapter: number) => ({ id, storyTime: 0, presentationOrder: { chapter, pos: 4 } });
  const graph = sceneGraphSchema.parse({ nodes: [scene("S-1", 1), scene("S-2", 2), scene("S-3", 999_999)] });
  // No `phase_ref` is given, so it comes from `ep-3`, the episode that held index 2.
  const insertion = buildInsertChapterActions(graph.nodes, episodes, 2, { id: "ep-5", title: "新章" });

  const outlines = applyEpisodeActions(episodes, insertion.episodeActions);
  // The new episode is appended, so its place in the book shows in its index and not in the array.
  expect(outlines.map(({ id, index }) => `${id} ${index}`)).toEqual(["ep-1 0", "ep-2 1", "ep-3 3", "ep-4 4", "ep-5 2"]);
  expect(episodeOutlineSchema.parse(outlines.at(-1))).toMatchObject({
    title: "新章",
    phase_ref: "卷二",
    status: "planned",
  });
  const moved = applySceneGraphActions(graph, insertion.sceneActions);
  // Chapter 2 moves to 3, while 999,999 means waiting and must not be counted up.
  expect(moved.nodes.map(({ presentationOrder }) => presentationOrder.chapter)).toEqual([1, 3, 999_999]);
});

it("lets a new chapter tell a scene that stretches over its place", () => {
  const episodes = [0, 1, 2].map((index) => ({ id: `ep-${index}`, index }));
  const spans = [0, 1].map((index) => ({ episodeId: `ep-${index}`, pos: 0 }));
  const scene = { id: "S-1", presentationOrder: { chapter: 0, pos: 0 }, presentationSpans: spans };
  const spansAfter = (insertAt: number) => {
    const { sceneActions } = buildInsertChapterActions([scene], episodes, insertAt, { id: "ep-9", title: "新章" });
    const [action] = sceneActions;
    return action?.op === "update_scene"
      ? action.scene.presentationSpans?.map(({ episodeId }) => episodeId)
      : undefined;
  };
  // The two undefined results differ. At 0 the whole scene moves to chapter 1 and its spans are
  // left alone; at 2 no span lies behind the place, so there is no action. Only at 1 does the
  // place fall between two spans.
  expect([0, 1, 2].map(spansAfter)).toEqual([undefined, ["ep-0", "ep-9", "ep-1"], undefined]);
});

it("gives a new episode no id under which a chapter was written", () => {
  // `ep-x` has no number and is passed over, so 2 is the greatest.
  expect(newEpisodeId([{ id: "ep-2" }, { id: "ep-x" }])).toBe("ep-3");
  // `ep-7` has no episode any more, but its written chapter still blocks the number.
  expect(newEpisodeId([{ id: "ep-2" }], { "ep-7": "第07章" })).toBe("ep-8");
});
