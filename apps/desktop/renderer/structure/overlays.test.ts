/*
 * Checks the calculations behind the structure page against worked values: line colours, column
 * tracks, edge ends and paths, volume bands, emotion tints, minimap shapes and the choice of
 * pacing points. Nothing is rendered; small hand-made inputs go straight into the functions, and
 * exact numbers and path strings come back, so a changed constant shows here at once. The tests
 * share no data and can run in any order.
 */
import type { OutlinePhase, SceneLine, SceneNode } from "@tessary/shared-contracts";
import fc from "fast-check";
import { expect, it } from "vitest";
import { deriveWorkbenchLayout } from "../store/scene-graph/workbench-layout";
import { assocGradientId, buildEdgePath } from "./edge-paths";
import { deriveEmotionTint, emotionPoints, readEmotionPoint } from "./emotion-tint";
import { colIndexAtX, cumulativeOffsets, resolveEndpointPixel, sharedColumnTracks } from "./grid-geometry";
import { hashLineId, lineHueIndex } from "./line-colour";
import { minimapLanePaths, minimapViewportBox, scrollLeftForMinimapX } from "./minimap-geometry";
import { pacingByChapter, pacingOf } from "./pacing-heat";
import { volumeBandsFromEpisodes } from "./volume-bands";

it("keeps the colour of a line over sessions", () => {
  // The numbers are written out because a changed hash would recolour the lines of existing
  // projects. For "abc" the hash is 193485963, which leaves 3 when divided by 12.
  expect([hashLineId("abc"), lineHueIndex("abc"), lineHueIndex(""), lineHueIndex("L1"), lineHueIndex("L2")]).toEqual([
    193485963, 3, 5, 10, 11,
  ]);
});

it("asks for no chapter columns where there are none, and for one where all have known widths", () => {
  expect(sharedColumnTracks(0)).toBe("160px 220px");
  expect(sharedColumnTracks(6)).toBe("160px repeat(6, minmax(108px, max-content)) 220px");
  // Known widths are added up into a single track: 108 + 140 + 108 = 356.
  expect(sharedColumnTracks(3, [108, 140, 108])).toBe("160px 356px 220px");
});

it("finds the column that contains a place", () => {
  fc.assert(
    fc.property(fc.array(fc.integer({ min: 1, max: 300 }), { minLength: 1 }), fc.nat(), (widths, pick) => {
      // The remainder turns any natural number into a valid column; `minLength: 1` keeps the
      // divisor from being zero.
      const column = pick % widths.length;
      const offsets = cumulativeOffsets(widths);
      const [left = 0, right = 0] = offsets.slice(column, column + 2);
      // The left edge belongs to the column and the right edge to the next one, so `right - 1` is
      // the last whole pixel inside. At a width of 1 both places are the same.
      expect([colIndexAtX(offsets, left), colIndexAtX(offsets, right - 1)]).toEqual([column, column]);
    }),
  );
  // Places outside are clamped to the first or last column. Three offsets bound two columns, so
  // 999 gives 1; without offsets the answer is 0.
  expect([colIndexAtX([0, 108, 216], -5), colIndexAtX([0, 108, 216], 999), colIndexAtX([], 7)]).toEqual([0, 1, 0]);
});

it("ends an edge in the middle of its measured card, and in its share of the lane before", () => {
  const offsets = { rowOffsets: [0, 120], colOffsets: [0, 108] };
  const place = { rowIndex: 0, colIndex: 0, stackSize: 2, subIndex: 1, lineId: "L", colValue: 0 };
  const bands = new Map([["L|0", [36, 90].map((top) => ({ top, height: 50 }))]]);
  // The second card (`subIndex` 1) starts at 90 and is 50 high, so y is 90 + 25 = 115. For x, half
  // the column of 108 is added to 160, which gives 214.
  expect(resolveEndpointPixel(place, offsets, bands)).toEqual({ x: 214, y: 115 });
  expect(resolveEndpointPixel(place, offsets, new Map())).toEqual({ x: 214, y: 122 });
  // Two row offsets bound one row only, so row 1 has no place, although a measurement for the lane
  // exists.
  expect(resolveEndpointPixel({ ...place, rowIndex: 1 }, offsets, bands)).toBeUndefined();
});

it("draws an edge back to its own scene as a half circle, and tells gradients of odd ids apart", () => {
  const point = { x: 100, y: 50 };
  // An SVG arc whose two ends coincide is not drawn, so the path starts 8 to the left of the point
  // and ends 8 to the right.
  expect(buildEdgePath(point, point)).toBe("M 92 50 A 8 8 0 1 1 108 50");
  // The underscore is itself written as an escape, 005f being its character code, so an id that
  // already looks escaped cannot coincide with another one.
  expect(assocGradientId("E_1", 0)).toBe("assoc-grad-edge-E_005f1-0");
});

it("makes a volume that is interrupted into two bands", () => {
  // No chapter has index 2. The gap must become a band of its own with a null phase, not be
  // bridged by the volume on both sides.
  const episodes = [0, 1, 3].map((index) => ({ id: `${index}`, index, phase_ref: "v" }));
  const bands = volumeBandsFromEpisodes(episodes, [{ id: "v", title: "卷一" } as OutlinePhase]);
  expect(bands.map(({ phaseId, fromCol, toCol }) => [phaseId, fromCol, toCol])).toEqual([
    ["v", 0, 1],
    [null, 2, 2],
    ["v", 3, 3],
  ]);
});

it("tints a scene by its mood, or by what its characters feel", () => {
  const character = (v: number) => ({ characterId: "c", emotion: "怕", emotionEnd: "定", vad: { v, a: 1, d: 0 } });
  expect(deriveEmotionTint({ refId: "S", sceneMood: "不安", characters: [] })).toEqual({
    tier: "semantic",
    opacity: 0.8,
    title: "不安",
  });
  // Both entries carry the same `characterId`, yet each keeps its part of the title: they are not
  // merged.
  expect(deriveEmotionTint({ refId: "S", characters: [character(0.2), character(0)] })).toEqual({
    tier: "mid",
    opacity: 1,
    title: "怕→定 · 怕→定",
  });
});

it("reads each point of a curve by itself, and none of what is no curve", () => {
  // One good point, one whose mood has the wrong type, and one that is no object: the bad ones
  // must not spoil the good one.
  const points = emotionPoints({
    unit: "scene",
    points: [{ refId: "a", sceneMood: "静" }, { refId: "b", sceneMood: 1 }, 7],
  });
  const moodOf = (id: string) => readEmotionPoint(points.get(id) ?? {})?.sceneMood;
  expect(["a", "b", "c"].map(moodOf)).toEqual(["静", undefined, undefined]);
  // A curve without its `unit` yields no points at all, however good the points in it are.
  expect([emotionPoints({ points: [{ refId: "a" }] }).size, emotionPoints("x").size]).toEqual([0, 0]);
});

it("draws the scenes of a lane as one path, those that wait behind the last chapter", () => {
  const scene = (id: string, episodeId?: string) => ({ id, lineTags: ["L"], episodeId, storyTime: 0, role: "normal" });
  const nodes = [scene("a", "e0"), scene("b", "e0"), scene("c", "e2"), scene("d")] as SceneNode[];
  const episodes = [0, 1, 2].map((index) => ({ id: `e${index}`, index, title: "" }));
  const lines = [{ id: "L", name: "L" }] as SceneLine[];
  const paths = minimapLanePaths(deriveWorkbenchLayout({ nodes, lines }, episodes));
  // Column 0 holds two scenes and gets a bar of width 1; a single scene gets 0.75. Column 1 is
  // empty and leaves no bar, and "d", which has no chapter, lands in column 3, just after the
  // three chapters.
  expect([...paths]).toEqual([["L", "M0 0h1v25h-1zM2 0h0.75v25h-0.75zM3 0h0.75v25h-0.75z"]]);
});

it("leads from any place of the minimap to the same place of the book", () => {
  // Half of the minimap means half of 72,000, and the view is centred there: 36,000 - 600 =
  // 35,400.
  expect(scrollLeftForMinimapX(500, 1000, 72_000, 1200)).toBe(35_400);
  expect(scrollLeftForMinimapX(-20, 1000, 72_000, 1200)).toBe(0);
  // At the very end the box still keeps a width of 4 and is moved left to 996, so that it stays
  // within the 1000 of the minimap.
  expect(minimapViewportBox(72_000, 1200, 72_000, 1000)).toEqual({ left: 996, width: 4 });
  expect(minimapViewportBox(0, 2000, 1000, 44)).toEqual({ left: 0, width: 44 });
});

it("marks each scene with its own pacing, or with that of its chapter", () => {
  const [ofScene, ofChapter] = [{ intensity: 9 }, { intensity: 4 }];
  const points = new Map(Object.entries({ s1: ofScene, "ep-2": ofChapter }));
  const byChapter = pacingByChapter(points, [
    { id: "ep-1", index: 0, title: "渡口" },
    { id: "ep-2", index: 1, title: "灯灭" },
  ]);
  // "s1" has a point of its own and its column has one too: its own wins. Column 0 has a chapter
  // without a point, and column -1 no chapter.
  const cards = { s1: 1, s2: 1, s3: 0, unplaced: -1 };
  const shown = Object.entries(cards).map(([nodeId, colValue]) =>
    pacingOf({ points, byChapter }, { nodeId, colValue }),
  );
  expect(shown).toEqual([ofScene, ofChapter, undefined, undefined]);
});
