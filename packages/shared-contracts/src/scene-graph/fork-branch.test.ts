/*
 * Forks one small graph in different states and compares the resulting scenes, edges and lines
 * with what is expected. `fork` gives the bare actions, while `applied` also plays them onto the
 * graph and parses the outcome, so an invalid result throws. The cases share `story` and build
 * their variants from copies of it; they rely on applying actions leaving the input graph as it
 * was, since new records are found by slicing behind its old length.
 */
import { expect, test } from "vitest";
import { sketchGraph } from "../../../../tests/support/sketch-graph";
import { computeCanonDownstream, expandForkBranch } from "./fork-branch";
import { applySceneGraphActions, type SceneGraphAction } from "./scene-actions";
import { scenesOfEpisode } from "./scene-queries";
import { type SceneGraph, sceneGraphSchema } from "./scene-records";
import { validateSceneGraph } from "./structure-checks";

const onMain = { lineTags: ["main"] };
/**
 * The walk from F should find A, B and C and then stop: `C>F` closes a loop, `aside` is on another
 * line, and `beyond` is on the main line but can be reached only through `aside`. Both lines have
 * the role `side`, so `is_main_thread` alone marks the canon.
 */
const story = sketchGraph({
  scenes: {
    F: { ...onMain, role: "fork-point" },
    A: { ...onMain, role: "core-anchor", title: "雨夜", storyTimeLabel: "子时", assetRefs: ["hero"] },
    B: onMain,
    C: { ...onMain, presentationSpans: [{ episodeId: "e1", pos: 0 }] },
    aside: { lineTags: ["side"] },
    beyond: onMain,
  },
  edges: ["F>A", "F~B", "A>C", "B~C", "C>F", "F>aside", "aside>beyond"],
  lines: { side: { topology_role: "side" }, main: { topology_role: "side", is_main_thread: true } },
});

const fork = (graph: SceneGraph, name?: string, from = "F") =>
  expandForkBranch(graph, {
    op: "fork_branch",
    fork_from_scene_id: from,
    branch_line_id: "if",
    branch_line_name: name,
  });
const applied = (graph: SceneGraph, name?: string) =>
  sceneGraphSchema.parse(applySceneGraphActions(graph, fork(graph, name)));

test("a fork copies what follows on the main line and joins it to the fork", () => {
  const forked = applied(story, "若她没走");
  expect(forked.lines.at(-1)).toMatchObject({ id: "if", name: "若她没走", topology_role: "if-branch" });
  expect(forked.nodes.slice(story.nodes.length).map((scene) => scene.id)).toEqual(["A__if", "B__if", "C__if"]);
  // `toEqual` passes over undefined fields but not over extra values, so this also shows that
  // `assetRefs` stays with A. The role drops from `core-anchor` to `normal`.
  expect(forked.nodes.find((scene) => scene.id === "A__if")).toEqual({
    id: "A__if",
    origin_ref: "A",
    title: "雨夜 · 若她没走",
    lineTags: ["if"],
    role: "normal",
    storyTime: 0,
    storyTimeLabel: "子时",
    presentationOrder: { chapter: 0, pos: 0 },
  });
  // `C__if` needs no edge from the fork, as both other copies lead to it. `C>F` is not copied
  // because F lies outside the copied set.
  expect(forked.edges.slice(story.edges.length)).toEqual([
    { id: "A>C__if", from: "A__if", to: "C__if", type: "CAUSAL" },
    { id: "B~C__if", from: "B__if", to: "C__if", type: "SUSPENSE" },
    { id: "fork__A__if", from: "F", to: "A__if", type: "CAUSAL" },
    { id: "fork__B__if", from: "F", to: "B__if", type: "SUSPENSE" },
  ]);
  expect(validateSceneGraph(forked).filter((issue) => issue.code.startsWith("if-branch"))).toEqual([]);
});

test("a chapter of the book tells nothing of a branch, and a chapter of the branch does", () => {
  // B has no episode of its own, so `e2` can come only from this edit.
  const own: SceneGraphAction = { op: "update_scene", scene: { id: "B__if", episodeId: "e2" } };
  const forked = applySceneGraphActions(applied(story), [own]);
  // `C__if` takes over the span of C in `e1`, yet `e1` must list C alone.
  const told = ["e1", "e2"].map((episodeId) => scenesOfEpisode(forked, episodeId).map(({ id }) => id));
  expect(told).toEqual([["C"], ["B__if"]]);
});

test("forking again sets the copies back, but keeps what was written for them alone", () => {
  const first = applied(story);
  const edited = applySceneGraphActions(first, [
    { op: "update_scene", scene: { id: "B__if", title: "她留下", actRef: "act-2", role: "core-anchor" } },
  ]);
  // The copies are tagged `if`, not `main`, so the second walk again finds A, B and C and makes no
  // copies of copies. `actRef` is cleared and the role returns to `normal`, but the title stays
  // because a copy that exists is sent none.
  const again = applied(edited);
  const expected = structuredClone(first);
  expected.nodes.find((scene) => scene.id === "B__if")!.title = "她留下";
  expect(again).toEqual(expected);
});

test("without a main line the fork's own line counts, and an untagged fork has nothing after it", () => {
  // With no main thread marked, the first line among the fork's tags takes its place, here `main`.
  const lines = story.lines.map((line) => ({ ...line, is_main_thread: undefined }));
  expect([...computeCanonDownstream({ ...story, lines }, "F")]).toEqual(["A", "B", "C"]);
  const untagged = story.nodes.map((scene) => (scene.id === "F" ? { ...scene, lineTags: [] } : scene));
  expect(computeCanonDownstream({ ...story, lines, nodes: untagged }, "F").size).toBe(0);
});

test("a fork that does not exist leaves only the new line, and a line of another kind is not turned into a branch", () => {
  expect(fork(story, undefined, "nowhere")).toEqual([
    { op: "add_line", line: { id: "if", name: "if", topology_role: "if-branch" } },
  ]);
  // The line `if` now has the role `side`, so even `add_line` is left out.
  const taken = { ...story, lines: [...story.lines, { ...story.lines[0]!, id: "if" }] };
  expect(fork(taken, undefined, "nowhere")).toEqual([]);
});
