/*
 * Checks what the schemas of a batch and of a scene's weight card fill in by themselves and what
 * they refuse.
 */
import { expect, test } from "vitest";
import { batchRunStateSchema } from "./batch-run";
import { sceneWeightSignalSchema } from "./scene-weight";

test("a batch begins with scenes and nothing done", () => {
  const batch = {
    batchId: "b1",
    createdAt: 1_000,
    orderedSceneIds: ["s1"],
    gear: "smart",
    status: "running",
    chapterMap: { s1: "第01章" },
  };
  expect(batchRunStateSchema.parse(batch)).toEqual({ ...batch, doneSceneIds: [] });
  // Each change breaks one rule of an otherwise valid batch: at least one scene, whole
  // milliseconds, none below zero, and a known gear.
  for (const change of [{ orderedSceneIds: [] }, { createdAt: 1.5 }, { createdAt: -1 }, { gear: "off" }]) {
    expect(batchRunStateSchema.safeParse({ ...batch, ...change }).success).toBe(false);
  }
});

test("only an anchor's card names an anchor type", () => {
  const card = { sceneId: "s1", storyTime: 0, role: "normal", causalEdgeCount: 0, outlineRichness: "none" };
  expect(sceneWeightSignalSchema.parse(card)).toMatchObject({ promiseBeats: [], worldStateSubjects: [] });
  // The card's role is "normal", so naming any anchor type contradicts it, even one called
  // "normal".
  expect(sceneWeightSignalSchema.safeParse({ ...card, anchorType: "normal" }).success).toBe(false);
});
