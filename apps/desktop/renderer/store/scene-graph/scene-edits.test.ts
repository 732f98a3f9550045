/*
 * Checks the edits of a scene graph in two groups. The first builds actions for adding and
 * removing scenes, lines and edges, and applies the removals to see what is left. The second
 * changes the graph directly, as a drop or a stretch does, and also covers the drag payload and
 * the search for a column. Both groups share the episodes and the two lines that `graphOf`
 * supplies.
 */
import {
  applySceneGraphActions,
  type EpisodeOutline,
  episodeOutlineSchema,
  type SceneGraph,
  sceneGraphSchema,
} from "@tessary/shared-contracts";
import { describe, expect, it } from "vitest";
import {
  applyChapterDrop,
  applyPendingDrop,
  applyResizeSpanRange,
  columnIndexFromRects,
  decodeDragPayload,
  encodeDragPayload,
} from "./chapter-drop";
import {
  buildAddEdgeAction,
  buildAddLineAction,
  buildNewSceneAtChapterAction,
  buildRemoveLineActions,
  buildRemoveSceneActions,
  countScenesInChapter,
  nextSceneId,
} from "./scene-edits";

/**
 * The schema completes the sparse scenes. The main line stands second, so that a choice of simply
 * the first line would be noticed.
 */
const graphOf = (nodes: object[], more: object = {}): SceneGraph =>
  sceneGraphSchema.parse({
    nodes,
    lines: [
      { id: "L-1", name: "支线" },
      { id: "L-2", name: "主线", is_main_thread: true },
    ],
    ...more,
  });
/**
 * Ids count from 1 and indexes from 0: `ep-3` is chapter 2.
 */
const episodes: EpisodeOutline[] = [0, 1, 2, 3].map((index) =>
  episodeOutlineSchema.parse({ id: `ep-${index + 1}`, index, title: `第 ${index + 1} 章` }),
);
const at = (chapter: number, pos = 0) => ({ storyTime: 0, presentationOrder: { chapter, pos } });

describe("edits", () => {
  it("puts a new scene behind all others", () => {
    // Only "S-" followed by digits alone counts, so 3 is the highest number here, and neither 9
    // nor 4 is.
    expect(nextSceneId([{ id: "S-1" }, { id: "S-3" }, { id: "scene-9" }, { id: "S-4b" }])).toBe("S-4");
    expect(buildNewSceneAtChapterAction(graphOf([]), 2)).toMatchObject({
      scene: { id: "S-1", storyTime: 0, lineTags: ["L-2"], presentationOrder: { chapter: 2, pos: 0 } },
    });
    // The order of S-2 says chapter 0, but its episode puts it into chapter 2.
    const graph = graphOf([
      { id: "S-1", ...at(2, 5), storyTime: 8 },
      { id: "S-2", ...at(0, 9), episodeId: "ep-3" },
    ]);
    // Without the episodes, S-1 alone lies in chapter 2. The result is one more than its position
    // 5, not the number of scenes.
    expect(countScenesInChapter(graph, 2)).toBe(6);
    // With the episodes S-2 counts too, so the position is 9 + 1. The focused line takes
    // precedence over the main one.
    expect(buildNewSceneAtChapterAction(graph, 2, { episodes, focusedLineId: "L-1" })).toMatchObject({
      scene: { id: "S-3", storyTime: 9, lineTags: ["L-1"], presentationOrder: { chapter: 2, pos: 10 } },
    });
  });

  it("lets a new scene happen when its chapter ends, not after the rest of the story", () => {
    // S-4 waits for a chapter, which 999_999 marks.
    const graph = graphOf([
      { id: "S-1", ...at(1), storyTime: 5 },
      { id: "S-2", ...at(1, 1), storyTime: 3 },
      { id: "S-3", ...at(3), storyTime: 70 },
      { id: "S-4", ...at(999_999), storyTime: 80 },
    ]);
    const storyTimes = [0, 1, 2, 3].map((chapter) => {
      const action = buildNewSceneAtChapterAction(graph, chapter, { episodes });
      return action.op === "add_scene" && action.scene.storyTime;
    });
    // Chapter 0 has nothing before it and gives 0. Chapter 1 ends at 5, its latest time though not
    // its last scene, and the empty chapter 2 carries that on. Behind chapter 3 no other is
    // published, so the result passes even the waiting scene: 80 + 1.
    expect(storyTimes).toEqual([0, 5, 5, 81]);
  });

  it("leaves nothing behind that names what was removed", () => {
    const edges = [
      { id: "E-1", from: "S-1", to: "S-2", type: "CAUSAL" },
      { id: "E-7", from: "S-2", to: "S-3", type: "CAUSAL" },
    ];
    const scenes = ["S-1", "S-2", "S-3"].map((id) => ({ id, ...at(0), lineTags: ["L-1", "L-2"] }));
    const graph = graphOf(scenes, { edges });
    // Both lists are built from the untouched graph and applied in turn, so the second has to work
    // on what the first leaves.
    const left = applySceneGraphActions(graph, [
      ...buildRemoveSceneActions(graph, "S-1"),
      ...buildRemoveLineActions(graph, "L-1"),
    ]);
    expect(left.edges.map(({ id }) => id)).toEqual(["E-7"]);
    expect(left.nodes.map(({ lineTags }) => lineTags)).toEqual([["L-2"], ["L-2"]]);
    expect([buildRemoveSceneActions(graph, "S-9"), buildRemoveLineActions(graph, "L-9")]).toEqual([[], []]);

    expect(buildAddEdgeAction(graph, "S-1", "S-2", "SUSPENSE")).toBeUndefined();
    expect(buildAddEdgeAction(graph, "S-1", "S-1", "CAUSAL")).toBeUndefined();
    // The opposite direction of an existing edge is allowed. Its id follows the highest number, 7,
    // and not the count of edges.
    expect(buildAddEdgeAction(graph, "S-2", "S-1", "CAUSAL")).toMatchObject({ edge: { id: "E-8", from: "S-2" } });
    expect(buildAddLineAction(graph, "暗线")).toMatchObject({ line: { id: "L-3", name: "暗线" } });
  });
});

describe("drag and drop", () => {
  // Gives `ep-2` at position 3 and `ep-3` at position 0: only the first chapter keeps the scene's
  // position.
  const spans = [1, 2].map((index) => ({ episodeId: `ep-${index + 1}`, pos: index === 1 ? 3 : 0 }));
  // The first three scenes all begin in chapter 1, by their order, their spans and their episode
  // in turn. The order of "named" says 0 and is overridden.
  const graph = graphOf([
    { id: "plain", ...at(1, 3) },
    { id: "wide", ...at(1, 3), presentationSpans: spans },
    { id: "named", ...at(0, 3), episodeId: "ep-2" },
    { id: "parked", ...at(999_999) },
  ]);
  const sceneIn = (changed: SceneGraph, id: string) => changed.nodes.find((scene) => scene.id === id);

  it("moves a scene, and what overrides its chapter goes", () => {
    // The order of "wide" already says chapter 1, so the drop counts as a change only because of
    // its spans.
    for (const id of ["wide", "named"]) {
      const moved = sceneIn(applyChapterDrop(graph, id, 1), id);
      expect(moved).toMatchObject({ presentationOrder: { chapter: 1, pos: 3 } });
      expect(moved).not.toHaveProperty("presentationSpans");
      expect(moved).not.toHaveProperty("episodeId");
    }
    expect(sceneIn(applyPendingDrop(graph, "plain"), "plain")?.presentationOrder).toEqual({ chapter: 999_999, pos: 3 });
    // The drop returned a new graph and left the shared one as it was, which the other tests rely
    // on.
    expect(sceneIn(graph, "plain")?.presentationOrder.chapter).toBe(1);
  });

  it("stretches a scene over chapters that exist", () => {
    const stretched = applyResizeSpanRange(graph, "plain", 1, 2, episodes);
    expect(sceneIn(stretched, "plain")).toMatchObject({ ...at(1, 3), presentationSpans: spans });
    // The scene now begins in another chapter, so its position falls from 3 to 0, and a single
    // chapter needs no spans.
    const moved = sceneIn(applyResizeSpanRange(graph, "wide", 2, 2, episodes), "wide");
    expect(moved?.presentationOrder).toEqual({ chapter: 2, pos: 0 });
    expect(moved).not.toHaveProperty("presentationSpans");
  });

  // 1.5 comes down to chapter 1, where the scene already is. Chapter 4 has no episode, as the last
  // index is 3.
  it.each([
    ["dropped where it stands", applyChapterDrop(graph, "plain", 1.5)],
    ["dropped nowhere", applyChapterDrop(graph, "plain", Number.NaN)],
    ["parked already", applyPendingDrop(graph, "parked")],
    ["a scene that is gone", applyChapterDrop(graph, "gone", 2)],
    ["stretched over a chapter without an episode", applyResizeSpanRange(graph, "plain", 1, 4, episodes)],
    ["stretched to where it reaches already", applyResizeSpanRange(graph, "wide", 1, 2, episodes)],
    ["stretched while parked", applyResizeSpanRange(graph, "parked", 1, 2, episodes)],
  ])("gives the same graph back: %s", (_, changed) => {
    // Identity matters here: an equal copy would fail.
    expect(changed).toBe(graph);
  });

  it("finds the column under the pointer", () => {
    // The columns are out of order, with a gap from 150 to 160. The one without a valid index
    // covers them all and must be ignored.
    const rects = [
      { index: 1, left: 100, width: 50 },
      { index: 0, left: 50, width: 50 },
      { index: 2, left: 160, width: 50 },
      { index: Number.NaN, left: 0, width: 500 },
    ];
    // A left edge belongs to its column and a right edge does not: 100 is in column 1, while 150
    // and 210 are in none.
    const found = [49, 50, 100, 150, 160, 210, Number.NaN].map((x) => columnIndexFromRects(rects, x));
    expect(found).toEqual([undefined, 0, 1, undefined, 2, undefined, undefined]);
  });

  it("takes only a dragged scene", () => {
    expect(decodeDragPayload(encodeDragPayload({ nodeId: "S-1" }))).toEqual({ nodeId: "S-1" });
    // Broken text, a value that is no record, a missing id and an id that is no string are all
    // refused without an exception.
    for (const text of ["", "{half", "null", "{}", '{"nodeId":1}']) expect(decodeDragPayload(text)).toBeUndefined();
  });
});
