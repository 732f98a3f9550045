/*
 * Checks how scenes fall into the cells of the workbench grid, in reading order for the chips and
 * in story time for the causal cards. The first case runs one small story through both layouts and
 * hands the resulting cells to the edges. The second passes incomplete scenes and something other
 * than an episode list. The third compares the marking of reordered scenes with a plain search
 * over pairs.
 */
import type { SceneLine, SceneNode } from "@tessary/shared-contracts";
import fc from "fast-check";
import { expect, it } from "vitest";
import { deriveReorderedByNode } from "./reading-order";
import { episodeTrackCountOf, type StoredScene } from "./scene-chapters";
import { deriveChipLayout, deriveLayoutEdges, deriveWorkbenchLayout } from "./workbench-layout";

const line = (id: string, more: Partial<SceneLine> = {}): SceneLine => ({
  id,
  name: id,
  topology_role: "converging",
  displacement: "none",
  visibility: { status: "open" },
  ...more,
});
/**
 * Without `at` or an episode the scene resolves to no chapter and is laid out as pending, like
 * `parked`.
 */
const scene = (id: string, lineTags: string[], storyTime: number, more: Partial<SceneNode> = {}): SceneNode => ({
  id,
  lineTags,
  storyTime,
  role: "normal",
  presentationOrder: { chapter: 999_999, pos: 0 },
  ...more,
});
const at = (chapter: number, pos = 0) => ({ presentationOrder: { chapter, pos } });
const episode = (index: number, id = `ep-${index}`) => ({ id, index, title: id });
const idsOf = (buckets: Map<string, { nodeId: string }[]>) =>
  Object.fromEntries([...buckets].map(([key, entries]) => [key, entries.map(({ nodeId }) => nodeId)]));

it("places scenes by line and chapter, in both views", () => {
  const lines = [line("side", { topology_role: "side" }), line("a"), line("main", { is_main_thread: true })];
  // `both` names `a` twice and a line that does not exist, so `a` and `main` remain, with `a` as
  // its primary line. `wide` runs from 4 to 6, the unknown `ep-x` aside, and `odd` falls back to
  // chapter 4 because its episode is out of bounds.
  const nodes = [
    scene("late", ["a"], 7, at(1, 0)),
    scene("both", ["a", "gone", "main", "a"], 2, at(1, 2)),
    scene("early", ["a"], 2, at(1, 1)),
    scene("wide", ["main"], 9, {
      presentationSpans: ["ep-6", "ep-4", "ep-x"].map((id) => ({ episodeId: id, pos: 0 })),
    }),
    scene("odd", ["main"], 10, { episodeId: "ep-10000", ...at(4) }),
    scene("parked", ["a", "main"], 11),
    scene("nowhere", ["gone"], 12, at(1)),
  ];
  const edges = [
    { id: "E-1", from: "both", to: "wide", type: "CAUSAL" as const },
    { id: "E-2", from: "both", to: "nowhere", type: "CAUSAL" as const },
  ];
  // Only 1, 4 and 6 become columns, sorted by index, and the track count of 7 is the last index
  // plus one.
  const episodes = [6, 10_000, 4, 1, 2.5, -1].map((index) => episode(index));
  const layout = deriveWorkbenchLayout({ nodes, lines }, episodes);
  const chips = deriveChipLayout({ nodes, lines }, episodes);

  expect(layout.rows.map(({ lineId }) => lineId)).toEqual(["main", "a", "side", ""]);
  expect(layout.cols.map(({ index }) => index)).toEqual([1, 4, 6]);
  expect(layout.chapterTrackCount).toBe(7);
  expect(idsOf(chips.slots)).toEqual({
    "a|1": ["late", "early", "both"],
    "main|1": ["both"],
    "main|4": ["odd", "wide"],
    "|1": ["nowhere"],
  });
  // `both` and `early` share story time 2 and keep their order from `nodes`, although `early` is
  // read first.
  expect(idsOf(layout.causalSlots)).toEqual({
    "a|1": ["both", "early", "late"],
    "main|1": ["both"],
    "main|4": ["wide", "odd"],
    "|1": ["nowhere"],
  });
  expect(idsOf(chips.pendingByLine)).toEqual({ a: ["parked"], main: ["parked"] });
  expect(layout.causalPending.get("main|-1")).toMatchObject([{ nodeId: "parked", colValue: -1, multiline: true }]);
  expect(chips.slots.get("main|4")?.[1]).toMatchObject({ colStart: 4, colEnd: 6, multiline: false });
  // `both` also stands on `main`, but its edges start on `a`, its first known tag.
  expect(deriveLayoutEdges(edges, layout)).toMatchObject([
    {
      edgeId: "E-1",
      type: "CAUSAL",
      from: { lineId: "a", colValue: 1, subIndex: 0 },
      to: { lineId: "main", colValue: 4, subIndex: 0 },
    },
    { edgeId: "E-2", to: { lineId: "", colValue: 1 } },
  ]);
});

it("takes what was stored incomplete, and no episodes at all", () => {
  const nodes = [{ id: "bare" }, { id: "tagged", lineTags: ["a"] }] as SceneNode[];
  const graph = { nodes, lines: [line("a")] };
  expect(deriveWorkbenchLayout(graph, { not: "a list" })).toMatchObject({ cols: [], chapterTrackCount: 0 });
  expect(idsOf(deriveChipLayout(graph, { not: "a list" }).pendingByLine)).toEqual({ "": ["bare"], a: ["tagged"] });
  // The 10 comes from 9.5: the index 3 would give only 4, and 10,000 does not raise the count.
  expect(episodeTrackCountOf([episode(3), episode(9.5), episode(10_000), null, { id: "x" }])).toBe(10);
});

it("marks both scenes of every pair that is read against its story time", () => {
  fc.assert(
    fc.property(fc.array(fc.nat(6), { maxLength: 12 }), (times) => {
      const scenes: StoredScene[] = times.map((storyTime, place) => ({ id: `${place}`, storyTime, ...at(place) }));
      // A scene is crossed when an earlier one has a greater story time or a later one a smaller;
      // equal times do not count. Times 0, 2, 1, 3 give the places 1 and 2.
      const crossed = times.flatMap((time, place) =>
        times.some((other, elsewhere) => (elsewhere < place ? other > time : elsewhere > place && other < time))
          ? [`${place}`]
          : [],
      );
      expect([...deriveReorderedByNode(scenes)].sort()).toEqual(crossed.sort());
    }),
  );
});
