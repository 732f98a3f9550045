/*
 * Drops scenes on chapters and on each other, and checks where they end up. Each graph is parsed
 * by the shared schema, and spans are read back through the same range lookup that the drop code
 * uses. Where a drop must change nothing, the tests ask for the very same graph object, not merely
 * an equal one.
 */
import { type SceneGraph, type SceneNode, sceneGraphSchema } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { episodeLookups, resolveSceneChapterRange, storedEpisodes } from "../../store/scene-graph/scene-chapters";
import { applyWithinChapterDrop, applyWorkbenchSlotDrop } from "./slot-drop";

const episodesAt = (...chapters: number[]) => chapters.map((index) => ({ id: `ep${index}`, index, title: `${index}` }));

const scene = (id: string, chapter: number, pos = 0, spans?: number[]) => ({
  id,
  storyTime: 0,
  role: "normal",
  lineTags: ["L"],
  presentationOrder: { chapter, pos },
  ...(spans && { presentationSpans: spans.map((index) => ({ episodeId: `ep${index}`, pos: 0 })) }),
});

const graphOf = (...nodes: object[]): SceneGraph => sceneGraphSchema.parse({ nodes, edges: [], lines: [] });
const find = (graph: SceneGraph, id: string) => graph.nodes.find((node) => node.id === id) as SceneNode;
const chaptersOf = (graph: SceneGraph, id: string, episodes: object[]) => {
  const range = resolveSceneChapterRange(find(graph, id), ...episodeLookups(storedEpisodes(episodes)));
  return range && [range.colStart, range.colEnd];
};

// In the first row the scene moves by 5 − 2 = 3, to 5 to 7. In the second the plan ends at 6, so
// the start is held at 6 − 2 = 4. The last three rows change nothing: no shift, a target inside
// the span without an origin, and a chapter that is not built.
it.each([
  { to: 5, built: [0, 1, 2, 3, 4, 5, 6, 7], from: 2, covers: [5, 7] },
  { to: 5, built: [0, 1, 2, 3, 4, 5, 6], from: 2, covers: [4, 6] },
  { to: 3, built: [0, 1, 2, 3, 4, 5, 6], from: 2, covers: [3, 5] },
  { to: 2, built: [0, 1, 2, 3, 4, 5, 6], from: 2, covers: [2, 4] },
  { to: 4, built: [0, 1, 2, 3, 4, 5, 6], from: undefined, covers: [2, 4] },
  { to: 5, built: [0, 1, 2, 3, 4, 6, 7], from: 2, covers: [2, 4] },
])(
  "a scene over chapters 2 to 4, dropped on $to while $built are built, then covers $covers",
  ({ to, built, from, covers }) => {
    const episodes = episodesAt(...built);
    const graph = graphOf(scene("wide", 2, 0, [2, 3, 4]));
    const drop = { nodeId: "wide", targetChapter: to, originColumn: from };
    const moved = applyWorkbenchSlotDrop(graph, drop, episodes);
    expect(chaptersOf(moved, "wide", episodes)).toEqual(covers);
    // A start of 2 means that the scene has not moved.
    if (covers[0] === 2) expect(moved).toBe(graph);
  },
);

it("moves left where a missing chapter would lie under the scene", () => {
  const episodes = episodesAt(0, 1, 2, 4, 5);
  const moved = applyWorkbenchSlotDrop(
    graphOf(scene("wide", 0, 0, [0, 1])),
    { nodeId: "wide", targetChapter: 2, originColumn: 0 },
    episodes,
  );
  // Start 2 would need chapter 3, which is missing, so the search steps back to 1.
  expect(chaptersOf(moved, "wide", episodes)).toEqual([1, 2]);
});

/**
 * A, B and C stand alone in chapter 3 and can be reordered; the wide scene begins there too, but
 * reaches into chapter 4.
 */
const crowded = graphOf(
  scene("A", 3, 0),
  scene("B", 3, 1),
  scene("C", 3, 2),
  scene("wide", 3, 0, [3, 4]),
  scene("X", 1),
);
const FIVE = episodesAt(0, 1, 2, 3, 4);
const orderOf = (graph: SceneGraph) =>
  ["A", "B", "C"]
    .toSorted((a, b) => find(graph, a).presentationOrder.pos - find(graph, b).presentationOrder.pos)
    .join("");

it("puts a scene right before the one of its chapter on which it was dropped", () => {
  const dropped = (nodeId: string, siblingId: string) =>
    applyWorkbenchSlotDrop(crowded, { nodeId, siblingId, targetChapter: 3 }, FIVE);
  // The dragged scene is taken out first: A dropped on C leaves B and C, and goes in before C. A
  // already stands before B, so that drop keeps the order.
  expect([dropped("C", "A"), dropped("A", "C"), dropped("A", "B")].map(orderOf)).toEqual(["CAB", "BAC", "ABC"]);
  expect(dropped("A", "B")).toBe(crowded);
  // A wide scene has no place among them, nor has one from elsewhere: that one only comes into the chapter.
  expect(dropped("C", "wide")).toBe(crowded);
  expect(applyWithinChapterDrop(crowded, "X", "A", FIVE)).toBe(crowded);
  // X keeps its own pos of 0, although A has the same one: coming from another chapter does not
  // renumber the scenes there.
  expect(find(dropped("X", "A"), "X").presentationOrder).toEqual({ chapter: 3, pos: 0 });
});

it("refuses a chapter that is not built, and takes in a scene that waits for one", () => {
  const graph = graphOf(scene("waits", 999_999, 4));
  expect(applyWorkbenchSlotDrop(graph, { nodeId: "waits", targetChapter: 7 }, FIVE)).toBe(graph);
  const placed = applyWorkbenchSlotDrop(graph, { nodeId: "waits", targetChapter: 2 }, FIVE);
  // Only the chapter is new; the pos of 4 is carried along.
  expect(find(placed, "waits").presentationOrder).toEqual({ chapter: 2, pos: 4 });
});
