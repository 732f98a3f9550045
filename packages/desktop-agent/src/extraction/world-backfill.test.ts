/*
 * Runs the backfill over small made-up chapters with a fake model, and checks the totals, the
 * per-chapter outcome and the reported failures. The fake tells the axes apart by the wording of
 * the prompt, so these tests depend on the shipped prompt texts.
 */
import type { SceneGraph } from "@tessary/shared-contracts";
import { beforeAll, expect, it } from "vitest";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import type { WorldEventsRequest } from "../contracts/chapter-chain";
import type { GenerateFunction } from "../contracts/model-call";
import { createAbortError } from "../runs/abort";
import { logger } from "../runs/logger";
import { backfillWorldState } from "./world-backfill";

useShippedPrompts();
beforeAll(() => {
  logger.level = "silent";
});

/** Finds one change on each axis; the physical one happens a day earlier than the others. */
const found: GenerateFunction = async ({ messages }) => {
  const text = messages[0]?.content ?? "";
  // Prose with these words makes each axis fail, which is how ep2 ends up without writes.
  if (text.includes("没有模型")) throw new Error("no model");
  const isPhysical = text.includes("现在记【本章正文】的 physical 轴");
  const patches = [{ subjectId: "贺四", path: "/x", op: "replace", value: 1 }];
  return { content: JSON.stringify({ storyTime: isPhysical ? 1 : 2, title: "夜雨", patches }), finishReason: "stop" };
};
const episode = (episodeId: string, prose = "夜雨落了。") => ({ episodeId, prose });

it("reads chapter after chapter, and says of each what came of it", async () => {
  const written: string[] = [];
  const writeWorldEvents = async ({ slice }: WorldEventsRequest) => {
    // One slice fails to show that the slices and chapters after it are still written.
    if (slice.id === "ep1:2") throw new Error("disk full");
    written.push(slice.id);
  };
  const episodes = [episode("ep1"), episode(""), episode("ep2", "没有模型"), episode("ep3")];
  // Gives ep1 and ep3 scenes at times 1 and 2, the same times the fake model answers with, so each
  // of them yields two slices.
  const nodes = ["ep1", "ep3"].flatMap((episodeId) => [1, 2].map((storyTime) => ({ episodeId, storyTime })));
  const sceneGraph = { nodes, edges: [], lines: [] } as unknown as SceneGraph;
  // Two chapters with two slices each make 4 writes, the failed one included. Five axes with one
  // patch each make 10 patches over both chapters, and the one subject is counted once per
  // chapter.
  expect(await backfillWorldState({ episodes, sceneGraph }, { generate: found, writeWorldEvents })).toEqual({
    episodesProcessed: 4,
    episodesWritten: 2,
    totalWrites: 4,
    totalPatches: 10,
    totalSubjects: 2,
    episodes: [
      { episodeId: "ep1", writes: 2, skipped: false },
      { episodeId: "", writes: 0, skipped: true, reason: "episodeId empty (avoid cross-chapter slice.id collision)" },
      {
        episodeId: "ep2",
        writes: 0,
        skipped: true,
        reason: "merge produced no writes (empty extractions / all axes failed gracefully)",
      },
      { episodeId: "ep3", writes: 2, skipped: false },
    ],
    writeErrors: [{ episodeId: "ep1", sliceId: "ep1:2", error: "disk full" }],
    failedAxes: ["physical", "cognitive", "emotional", "relational", "factional"],
  });
  // The order shows that chapters and their slices are written one after another.
  expect(written).toEqual(["ep1:1", "ep3:1", "ep3:2"]);
});

it("counts an axis that was stopped as failed", async () => {
  const generate: GenerateFunction = async (call) => {
    if (call.messages[0]?.content.includes("的 factional 轴")) throw createAbortError();
    return found(call);
  };
  // Here an abort costs just its axis: the other four still give one patch each, and the chapter
  // counts as written.
  expect(await backfillWorldState({ episodes: [episode("ep1")] }, { generate })).toMatchObject({
    episodesWritten: 1,
    totalPatches: 4,
    failedAxes: ["factional"],
  });
});
