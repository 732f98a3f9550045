/*
 * Checks what a chapter run starts from when the stored project is empty, damaged or partly sound.
 * Damage has to end in schema defaults or dropped list items, not in an exception. The first test
 * compares the whole result, the second only what sound input fills.
 */
import { expect, test } from "vitest";
import { assembleChapterChainArtifacts } from "./run-artifacts";

const stamp = { version: 0, updatedBy: "agent" };
/**
 * Optional keys such as `episode_outlines`, `asset_cards` and `taboos` must be absent here, since
 * `toStrictEqual` tells a missing key from one that holds undefined.
 */
const nothing = {
  scene_graph: { nodes: [], edges: [], lines: [], art_overrides: [], ...stamp },
  settings_context: "",
  chapter_brief_input: { episodeId: "e1", brief: {} },
  promise_registry: { promises: [], beats: [], ...stamp },
  info_release_map: { entries: [], ...stamp },
  emotion_curve: { unit: "scene", points: [], emotional_promises: [], catharsis_points: [] },
  story_decisions: [],
  genreContract: { commitments: [], genre_tags: [], world_constitution: [] },
  settings_context_report: [],
};

test("an empty project and one damaged all over start from nothing", () => {
  expect(assembleChapterChainArtifacts({}, "e1")).toStrictEqual(nothing);
  // The unit "year" fails the curve's schema, which brings back the fallback "scene"; null
  // outlines count as none.
  const damaged = {
    scene_graph: { nodes: [{}] },
    promise_registry: [],
    info_release_map: null,
    emotion_curve: { unit: "year" },
    episode_outlines: null,
    story_decisions: "none",
    asset_cards: [null],
    world_setting: 3,
    creative_brief: "修仙",
  };
  expect(assembleChapterChainArtifacts(damaged, "e1")).toStrictEqual(nothing);
});

test("what is sound in the project reaches the run", () => {
  const decision = { id: "d1", summary: "他是谁", reason: "悬念", risk: "泄底", createdAt: "2026-01-01T00:00:00Z" };
  // Lists are judged item by item: the number 3, the empty tag, the commitment without content and
  // the decision without a risk drop out, while their neighbours stay.
  const artifacts = assembleChapterChainArtifacts(
    {
      world_setting: { premise: "灵气复苏", world_constitution: ["死者不复生", 3] },
      creative_brief: {
        genre_tags: ["玄幻", ""],
        commitments: [{ type: "HE", content: "终成眷属" }, { type: "CP" }],
        taboos: ["虐猫"],
      },
      story_decisions: [decision, { ...decision, risk: "" }],
      episode_outlines: [{ id: "e1", draft: true }],
    },
    "e1",
    { goal: "复仇" },
  );
  expect(artifacts).toMatchObject({
    chapter_brief_input: { episodeId: "e1", brief: { goal: "复仇" } },
    genreContract: {
      commitments: [{ type: "HE", content: "终成眷属" }],
      genre_tags: ["玄幻"],
      world_constitution: ["死者不复生"],
      taboos: ["虐猫"],
    },
    story_decisions: [{ id: "d1", status: "open" }],
    episode_outlines: [{ id: "e1", draft: true }],
  });
  // The dot matches no line break, so exactly one more line may stand between the premise and the
  // blank line.
  expect(artifacts.settings_context).toMatch(
    /^世界设定：\n- 世界前提：灵气复苏\n.+\n\n创作 Brief 核心设定：\n- 题材标签/,
  );
  expect(artifacts.settings_context_report.map(({ name }) => name)).toEqual([
    "settings:世界设定",
    "settings:创作 Brief 核心设定",
  ]);
});
