/*
 * Feeds patches through `applyStorySyncFeedback` into the story tools of a project and checks both
 * the line for the author and what the settings then hold.
 */
import type { FieldPatchEntry, PermissionMode } from "@tessary/shared-contracts";
import { afterAll, beforeEach, expect, it } from "vitest";
import { openStoryTools } from "../../../../tests/support/story-tools";
import { logger } from "../runs/logger";
import { makeToolContext } from "../tools/call-tool";
import { applyStorySyncFeedback } from "./apply-feedback";

logger.level = "silent";
const story = openStoryTools();
afterAll(story.close);
// The tests share one story, and the second expects no cards although the first stored two, so
// each has to start from an empty plan.
beforeEach(() => story.plan({}));

const card = (id: string): FieldPatchEntry => ({
  field: "asset_cards",
  action: "merge",
  fieldVersion: 0,
  generatedBy: "story-sync-agent",
  data: { id, type: "character", name: id },
});

function feedBack(permissionMode: PermissionMode, patches: FieldPatchEntry[], more: object = {}) {
  // `more` is spread last and replaces whole fields; a `summary` given there takes the place of
  // this one, patches and all.
  return applyStorySyncFeedback({
    summary: {
      storySync: { runId: "r1", chapterId: "ch-3", summary: "", patches },
      routeDecision: { decision: "accept_as_truth", reason: "" },
    },
    ctx: makeToolContext(story.projectDir),
    permissionMode,
    chapterId: "12",
    isPaused: false,
    ...more,
  });
}

it("writes into the settings what a chapter has established, where the author allows it", async () => {
  expect(await feedBack("auto", [card("贺四"), card("老秦")])).toEqual({
    lines: ["", "正文反哺（第 12 章 story-sync 提取）：1 个设定字段已自动落盘（asset_cards，source='agent'）。"],
  });
  expect(story.stored()?.asset_cards?.map(({ id }) => id)).toEqual(["贺四", "老秦"]);
  // The card is already stored, so there is nothing to apply, propose or refuse, and neither mode
  // says anything. The version sent is now 1, after the one write above.
  for (const mode of ["auto", "suggest"] as const) {
    expect(await feedBack(mode, [{ ...card("贺四"), fieldVersion: 1 }])).toBeUndefined();
  }
});

it("leaves it to the author otherwise, and whenever there is much of it", async () => {
  // Without the accepted chapter's id the label falls back to the one in the summary, "ch-3".
  const [, told] = (await feedBack("suggest", [card("贺四")], { chapterId: undefined }))?.lines ?? [];
  expect(told).toBe(
    "正文反哺（章节 ch-3 story-sync 提取）：本章提取的设定变更已生成 1 个字段补丁（asset_cards），等待你在工作台审阅后落盘。",
  );
  // Nine characters make nine patches, one more than the limit of eight, so even "auto" has to
  // ask. All nine concern one field and come back as a single patch.
  const many = await feedBack("auto", [..."一二三四五六七八九"].map(card));
  expect(many?.lines[1]).toContain("——超单次上限 8 条，已强制转人工审阅，等待你在工作台");
  expect(many?.patches).toEqual([
    expect.objectContaining({ type: "field_patch", field: "asset_cards", action: "edit" }),
  ]);
  expect((await feedBack("readonly", [card("贺四")]))?.lines[1]).toBe(
    "正文反哺（只读模式，仅建议）：本章提取 1 条设定补丁（asset_cards）——切到建议/全权档后可落地。",
  );
  // None of the three calls above has written anything.
  expect(story.stored()?.asset_cards ?? []).toEqual([]);
});

it("says so when nothing of it can be used, and nothing when the text is not settled", async () => {
  const refused = await feedBack("suggest", [{ ...card("贺四"), action: "delete" }]);
  expect(refused?.lines[1]).toContain("1 条补丁在投影中全部被拒");
  // The same patch lands in the first test; here the pause alone silences it.
  expect(await feedBack("auto", [card("贺四")], { isPaused: true })).toBeUndefined();
  const summary = { storySync: { runId: "r1", chapterId: "", summary: "", patches: [card("贺四")] } };
  const routeDecision = { decision: "auto_revise", reason: "" };
  // The patches sit in the replaced summary, so it is the route "auto_revise" that stops them, not
  // an empty list.
  expect(await feedBack("auto", [], { summary: { ...summary, routeDecision } })).toBeUndefined();
});
