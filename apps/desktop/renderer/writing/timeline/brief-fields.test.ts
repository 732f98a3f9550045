/*
 * Pins down how a brief is flattened into named texts, including their order and separators.
 */
import { expect, it } from "vitest";
import { briefFields } from "./brief-fields";

it("tells what a brief says, without ids and marks", () => {
  const progression = { characterId: "card-1", characterName: "贺四", from: "躲着人", to: "肯上岸" };
  const vad = { v: 1, a: 0, d: 0 };
  const brief = {
    readiness: "ready" as const,
    mustHide: " ",
    goal: "封灯",
    emotionTarget: { emotion: "不安", emotionEnd: "松一口气", vad },
    characterProgressions: [progression, { ...progression, characterName: "沈砚" }],
  };
  // The blank mustHide trims to nothing, "card-1" and vad are skipped by their names, and
  // readiness is not among the told fields.
  expect(briefFields(brief)).toEqual([
    { name: "goal", value: "封灯" },
    { name: "characterProgressions", value: "贺四，躲着人，肯上岸；沈砚，躲着人，肯上岸" },
    { name: "emotionTarget", value: "不安，松一口气" },
  ]);
});
