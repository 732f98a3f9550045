/*
 * Fixes how two versions of a plan are compared and how things get their names. The first test
 * covers changed, added and removed things, their order, and the collecting of names by id; the
 * second covers the names shown for a list of edits.
 */
import { expect, it } from "vitest";
import { editedNames, namesById, planChanges } from "./plan-changes";

it("tells each thing that a proposal adds, changes or removes, and no housekeeping", () => {
  const before = {
    version: 3,
    nodes: [
      { id: "s1", title: "渡口", summary: "雾。", presentationOrder: { chapter: 1, pos: 0 }, assetRefs: [] },
      { id: "s2", title: "灯塔" },
    ],
    edges: [],
  };
  // Only summary and pos differ for s1: the chapter is equal, a missing assetRefs counts the same
  // as an empty one, and version is never reported.
  const after = {
    version: 4,
    nodes: [
      { id: "s1", title: "渡口", summary: "雾散。", presentationOrder: { chapter: 1, pos: 1 } },
      { id: "s3", title: "江心" },
    ],
    edges: [],
  };
  expect(planChanges(before, after)).toEqual([
    {
      kind: "changed",
      list: "nodes",
      thing: after.nodes[0],
      members: [
        { path: "summary", before: "雾。", after: "雾散。" },
        { path: "presentationOrder.pos", before: 0, after: 1 },
      ],
    },
    {
      kind: "added",
      list: "nodes",
      thing: after.nodes[1],
      members: [{ path: "title", before: undefined, after: "江心" }],
    },
    { kind: "removed", list: "nodes", thing: before.nodes[1], members: [] },
  ]);
  // The empty taboos list is blank on both sides, so only genre remains.
  expect(planChanges(undefined, { genre: "悬疑", taboos: [] })).toMatchObject([
    { kind: "changed", list: "", members: [{ path: "genre", after: "悬疑" }] },
  ]);
  expect([...namesById([{ id: "c1", name: "祝小满" }], before)]).toEqual([
    ["c1", "祝小满"],
    ["s1", "渡口"],
    ["s2", "灯塔"],
  ]);
});

it("names what a proposal is about, before it is unfolded", () => {
  const cards = [{ id: "c1", name: "祝小满", summary: "守灯人。" }];
  const edits = [
    { path: [{ id: "c1" }, "summary"], value: "会飞的人。" },
    { path: [{ id: "c1" }, "tags"], value: ["灯"] },
    { path: [{ id: "c2" }], value: { id: "c2", name: "白蕨" }, behind: "c1" },
    { path: [{ id: "gone" }] },
  ];
  // c1 is edited twice but named once, c2 takes its name from the value it brings, and "gone" has
  // none.
  expect(editedNames(edits, cards)).toEqual(["祝小满", "白蕨"]);
  // A path made of plain names points at no listed thing.
  expect(editedNames([{ path: ["genre"], value: "悬疑" }], { genre: "古风" })).toEqual([]);
});
