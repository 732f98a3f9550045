/*
 * Checks which story lines withOpenLines leaves in a scene graph for the chapter at index 2 of
 * four, with one line for each way of being kept or dropped, and that an unknown chapter gets the
 * same graph object back.
 */
import type { SceneGraph } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { withOpenLines } from "./open-lines";

const outlines = [0, 1, 2, 3].map((index) => ({ id: `ep-${index}`, index }));
const scene = (id: string, episode: number | undefined, ...lineTags: string[]) => ({
  id,
  episodeId: episode === undefined ? undefined : `ep-${episode}`,
  lineTags,
});

it("keeps the lines that the chapter can move", () => {
  // "ended" spans chapters 0 to 1 and its target s1 lies before 2, so it goes; "told again" has
  // the same target but reaches s2, so it stays.
  const lines = [
    { id: "ended", convergence_target: "s1" },
    { id: "without an end", convergence_target: undefined },
    { id: "end to come", convergence_target: "s3" },
    { id: "told again", convergence_target: "s1" },
    { id: "not begun", convergence_target: "s3" },
    { id: "without scenes" },
    { id: "not placed" },
  ];
  const nodes = [
    scene("s0", 0, "ended", "without an end", "end to come", "told again"),
    scene("s1", 1, "ended"),
    scene("s2", 2, "told again"),
    scene("s3", 3, "not begun"),
    scene("s4", undefined, "not placed"),
  ];
  const graph = { nodes, lines } as unknown as SceneGraph;
  const open = withOpenLines(graph, outlines, "ep-2")?.lines?.map(({ id }) => id);
  expect(open).toEqual(["without an end", "end to come", "told again", "without scenes", "not placed"]);
  expect(withOpenLines(graph, outlines, "ep-9")).toBe(graph);
});
