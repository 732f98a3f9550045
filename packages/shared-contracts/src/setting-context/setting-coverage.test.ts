/*
 * Checks which gaps between scenes and setting cards are reported, in what order, and how a
 * message shortens a long list of scenes. Graphs pass through sceneGraphSchema first, so the
 * functions get nodes as the schema returns them.
 */
import { expect, test } from "vitest";
import { sceneGraphSchema } from "../scene-graph/scene-records";
import { findSettingCoverageGaps, findUnanchoredCharacterProgressions } from "./setting-coverage";

/**
 * One argument makes one scene, numbered from s1; undefined stands for a scene whose assetRefs was
 * left out.
 */
const graphOf = (...refsByScene: (string[] | undefined)[]) =>
  sceneGraphSchema.parse({
    nodes: refsByScene.map((assetRefs, at) => ({
      id: `s${at + 1}`,
      storyTime: at,
      presentationOrder: { chapter: 0, pos: at },
      assetRefs,
    })),
  });

test("missing cards come before scenes without cards", () => {
  // The card lost is named twice in s2 but lists that scene once. It comes before gone, although
  // s4 names gone first, because it was already met in s2.
  const graph = graphOf(undefined, ["c1", "lost", "lost"], [], ["gone", "lost"]);
  expect(findSettingCoverageGaps(graph, [{ id: "c1" }])).toEqual([
    {
      kind: "dangling_ref",
      sceneIds: ["s2", "s4"],
      ref: "lost",
      severity: "warning",
      message: "场景「s2、s4」引用的设定卡「lost」不存在，需要补建这张卡或修正引用。",
    },
    expect.objectContaining({ sceneIds: ["s4"], ref: "gone" }),
    {
      kind: "scene_no_refs",
      sceneIds: ["s1"],
      severity: "info",
      message: "场景「s1」还没有标注涉及的设定卡（assetRefs 缺省或为空）。",
    },
    expect.objectContaining({ kind: "scene_no_refs", sceneIds: ["s3"] }),
  ]);
  expect(findSettingCoverageGaps(undefined, undefined)).toEqual([]);
});

test("a message names a few scenes and counts the rest", () => {
  // Seven scenes exceed the cap of five, so the message shortens them while sceneIds keeps them
  // all.
  const [gap] = findSettingCoverageGaps(graphOf(...Array.from({ length: 7 }, () => ["lost"])), undefined);
  expect(gap?.sceneIds).toHaveLength(7);
  expect(gap?.message).toContain("「s1、s2、s3、s4、s5 等 7 场」");
});

test("characters who are to develop need a card", () => {
  const progressions = ["c1", "c9", "c9"].map((characterId) => ({ characterId, from: "怯", to: "勇" }));
  expect(findUnanchoredCharacterProgressions({ character_progressions: progressions }, [{ id: "c1" }])).toEqual(["c9"]);
  expect(findUnanchoredCharacterProgressions(undefined, undefined)).toEqual([]);
});
