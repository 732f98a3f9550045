/*
 * Checks how scenes are counted per phase and how turning points are paired with anchor scenes,
 * both on plain objects without a store. Broken or absent graphs are passed in as well: they must
 * give zero or undefined and not throw.
 */
import { expect, it } from "vitest";
import { anchorScenesForTurningPoints, countPhaseScenes } from "./phase-scenes";

it("counts a scene once, on however many lines of the phase it runs", () => {
  const graph = {
    lines: [{ id: "a", phase_ref: "p1" }, { id: "b", phase_ref: "p1" }, { id: "c" }],
    nodes: [{ id: "1", lineTags: ["a", "b"] }, { id: "2", lineTags: ["b"] }, { id: "3", lineTags: ["c"] }, null],
  };
  expect(countPhaseScenes(graph, "p1")).toBe(2);
  expect(countPhaseScenes(graph, "p2")).toBe(0);
  expect(countPhaseScenes({ lines: {}, nodes: 1 }, "p1")).toBe(0);
});

it("pairs turning points with the anchor scenes of their kind, in story order", () => {
  const nodes = [
    { id: "late", role: "core-anchor", storyTime: 5, title: "决战" },
    { id: "b", role: "core-anchor", storyTime: 1 },
    { id: "a", role: "core-anchor", storyTime: 1 },
    { id: "side", role: "secondary-anchor", storyTime: null },
    { id: "plain", role: "normal", storyTime: 0 },
  ];
  const types = ["core-anchor", "fork-point", "core-anchor", "secondary-anchor", "core-anchor", "core-anchor"] as const;
  const scenes = anchorScenesForTurningPoints(types, { nodes });
  // By story time and then by id, the core anchors stand as a, b, late. The fourth core row finds
  // none left.
  expect(scenes.map((scene) => scene?.id)).toEqual(["a", undefined, "b", "side", "late", undefined]);
  expect(anchorScenesForTurningPoints(["core-anchor"], undefined)).toEqual([undefined]);
});
