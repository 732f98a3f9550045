/*
 * Runs the story_sync_apply tool against a planned project and checks both its reply and what is
 * stored afterwards. The tests share one project, and each starts by planning the same story
 * before it sends patches through the real handler. With autoApply the stored document is compared
 * after the write; without it the document must stay as it was and the changes come back as
 * patches. The exact Chinese texts matter, since they are how the caller learns what was left out
 * and why.
 */
import type { FieldPatchEntry, ProjectDocument } from "@tessary/shared-contracts";
import { afterAll, expect, it } from "vitest";
import { openPlannedProject } from "../../../../../../tests/support/planned-project";
import { createStorySyncTools } from "./sync-tools";

const { projectDir, plan, stored, call, fieldEdits, close } = openPlannedProject(createStorySyncTools);
afterAll(close);

const patch = (field: string, data: unknown, more: Partial<FieldPatchEntry> = {}) => ({
  field,
  action: "merge",
  data,
  fieldVersion: 0,
  generatedBy: "story-sync-agent",
  ...more,
});
/**
 * Patches are typed unknown so that malformed batches can be sent as well, such as the empty list
 * that must fail the request schema.
 */
const sync = (patches: unknown, more: object = {}) => call("story_sync_apply", { runId: "run-1", patches, ...more });
const reasonsIn = (metadata: unknown) => (metadata as { skipped: { reason: string }[] }).skipped.map((s) => s.reason);

const lin = { id: "lin", type: "character", name: "林晚", basics: { age: "17", gender: "女" } };
const relation = (id: string) => ({ id, from: "n1", to: "n2", relationType: "family" });
/**
 * The cast is needed because these fixtures hold just the members that the tests look at.
 */
const story = {
  asset_cards: [lin],
  relationship_graph: { nodes: [], edges: [relation("e1"), relation("e2")] },
  world_setting: { taboos: ["点灯"] },
  growth_curve: [{ character_id: "lin", start_state: "胆怯", turning_points: [{ turning_point: "拜师" }] }],
} as unknown as Partial<ProjectDocument>;

it("writes what a chapter adds, and everything that was planned stays", async () => {
  plan(story);
  // Six proposals touch three fields. The prop type sent for lin must not stick, and card-new must
  // end up on lin because name and type match. The two pieces for lin in one list have to add up
  // to a single arc.
  const { title, output, metadata } = await sync(
    [
      patch("relationship_graph", { edges: [relation("e3")] }),
      patch("asset_cards", { id: "lin", type: "prop", basics: { age: "18" } }),
      patch("asset_cards", { id: "sword", type: "prop", name: "断剑" }),
      patch("asset_cards", { id: "card-new", type: "character", name: "林晚", summary: "渔家女" }),
      patch("growth_curve", [
        { character_id: "lin", turning_points: [{ turning_point: "叛师" }] },
        { character_id: "lin", end_state: "果决" },
      ]),
      patch("growth_curve", { 船夫: { start_state: "沉默" } }),
    ],
    { autoApply: true, chapterNote: "第 3 章" },
  );
  const fields = "relationship_graph, asset_cards, growth_curve";
  expect({ title, output }).toEqual({
    title: "story_sync_apply: run-1",
    output: `设定反哺已生效（3 个字段：${fields}，已写入项目设定）。`,
  });
  // patchCount counts the fields written, so six proposals give 3.
  expect(metadata).toMatchObject({ applied: true, patchCount: 3, summary: `story-sync 反哺 · ${fields} · 第 3 章` });
  expect(stored()).toMatchObject({
    relationship_graph: { edges: ["e1", "e2", "e3"].map((id) => ({ id })) },
    asset_cards: [{ ...lin, basics: { age: "18", gender: "女" }, summary: "渔家女" }, { id: "sword" }],
    growth_curve: [
      { end_state: "果决", turning_points: [{ turning_point: "拜师" }, { turning_point: "叛师" }] },
      { character_id: "船夫", start_state: "沉默" },
    ],
    field_metadata: { growth_curve: { version: 1, source: "agent" } },
  });
  // The first write raised asset_cards to version 1, so the repeat has to name that version or it
  // would be dropped as outdated. The sword is already there, so nothing is written, nothing
  // counts as skipped and the version stays at 1.
  const again = [patch("asset_cards", { id: "sword", name: "断剑" }, { fieldVersion: 1 })];
  expect(await sync(again, { autoApply: true })).toMatchObject({ metadata: { applied: false, skipped: [] } });
  expect(stored()?.field_metadata?.asset_cards?.version).toBe(1);
});

it("hands what is new to the author, field by field", async () => {
  plan(story);
  // This edit raises world_setting to version 1. The two proposals extracted at 1 pass and the
  // last one, at 0, is outdated.
  fieldEdits.onFieldEdited(projectDir, "world_setting", story.world_setting);
  const before = stored();
  const { output, metadata } = await sync(
    [
      patch("world_setting", { taboos: ["回头"] }, { fieldVersion: 1 }),
      patch("asset_cards", { id: "lin", summary: "渔家女" }),
      patch("world_setting", { taboos: ["夜航"] }, { fieldVersion: 1 }),
      patch("world_setting", {}, { fieldVersion: 0 }),
    ],
    { chapterNote: "第 3 章" },
  );
  const note = "第 3 章";
  const envelope = { type: "field_patch", action: "edit", note };
  const summary = { path: [{ id: "lin" }, "summary"], value: "渔家女" };
  // Both world_setting proposals fold into one patch: 点灯 is stored, 回头 is added by the first and
  // 夜航 by the second. The field keeps the place of its first proposal, ahead of asset_cards.
  expect(metadata).toMatchObject({
    applied: false,
    patches: [
      { ...envelope, field: "world_setting", data: [{ path: ["taboos"], value: ["点灯", "回头", "夜航"] }] },
      { ...envelope, field: "asset_cards", data: [summary] },
    ],
  });
  expect(output).toBe(
    "设定反哺更新已备好（2 个字段：world_setting, asset_cards）。请在补丁面板审阅——确认后写入项目设定。 已跳过：world_setting（版本过期（提取时 v0，当前 v1——字段在提取后被编辑过））。",
  );
  expect(stored()).toEqual(before);
});

it("says of every proposal that is left out why", async () => {
  plan(story);
  // All four are refused at the gate: an unknown field, a field that this tool does not handle, an
  // action other than merge, and a list where a record is due.
  const refused = [
    patch("overview", {}),
    patch("promise_registry", {}),
    patch("creative_brief", {}, { action: "set" }),
    patch("creative_brief", []),
  ];
  expect(await sync(refused)).toMatchObject({
    output: expect.stringMatching(
      /^设定同步已跳过：没有可采纳的补丁。 已跳过：overview（非创作字段.+；promise_registry/,
    ),
    metadata: { ok: true, applied: false, patches: [] },
  });
  // These pass the gate and fail one step later, during projection. Each row holds the field, the
  // data and the reason expected for it.
  const unusable: [string, unknown, RegExp][] = [
    ["episode_outlines", {}, /暂不支持 merge 投影/],
    ["asset_cards", { name: "断剑" }, /缺 id/],
    ["asset_cards", { id: "sword", name: "断剑" }, /^卡投影 schema 校验失败（.+——update/],
    ["growth_curve", [1, {}], /第 1 项非对象/],
    ["growth_curve", { 船夫: "沉默" }, /键 船夫 的值非对象/],
    ["growth_curve", { 船夫: { desire: "靠岸" } }, /^角色 船夫 补丁归一失败/],
    ["outline", { main_goal: "靠岸", growth_curve: "" }, /不认识的键（growth_curve）/],
    ["relationship_graph", { edges: "e3" }, /^合并结果 schema 校验失败/],
  ];
  const { output, metadata } = await sync(unusable.map(([field, data]) => patch(field, data)));
  expect(output).toMatch(/^设定同步已跳过：所有补丁在投影阶段被丢弃。 已跳过：episode_outlines/);
  const reasons = reasonsIn(metadata);
  // Matching is by containment, since one proposal can give several reasons: the list [1, {}]
  // yields one for each item and one for the whole list.
  for (const [, , reason] of unusable) expect(reasons).toContainEqual(expect.stringMatching(reason));

  // An empty batch is stopped by the request schema, so the title carries no run id and there is
  // no metadata.
  expect(await sync([])).toEqual({
    title: "story_sync_apply",
    output: expect.stringMatching(/^设定同步已中止：请求格式无效（patches：.+）。请提供 runId/),
  });
});

it("claims nothing that was not written: locked fields, and more than eight at once", async () => {
  plan(story);
  fieldEdits.toggleFieldLock(projectDir, "world_setting");
  const locked = patch("world_setting", { taboos: ["回头"] });
  // The lock shows up as an error thrown by the write, which the tool turns into a skipped field
  // while ok stays true.
  expect(await sync([locked], { autoApply: true })).toMatchObject({
    output:
      "设定同步未落盘：没有字段写入。 已跳过：world_setting（Field world_setting is locked and cannot be edited）。",
    metadata: { ok: true, applied: false, patches: [] },
  });
  // Nine cards behind the locked proposal make ten. The first eight go through, which is the
  // locked one and p0 to p6; p7 and p8 are beyond the cap.
  const cards = Array.from({ length: 9 }, (_, at) =>
    patch("asset_cards", { id: `p${at}`, type: "prop", name: `灯${at}` }),
  );
  const { metadata } = await sync([locked, ...cards], { autoApply: true });
  expect(metadata).toMatchObject({ applied: true, appliedFields: ["asset_cards"] });
  // Proposals over the cap are listed before the write is tried, so the lock comes last.
  expect(reasonsIn(metadata)).toEqual([
    expect.stringMatching(/^超出单次自动落地上限 8 条/),
    expect.stringMatching(/^超出单次自动落地上限 8 条/),
    expect.stringMatching(/is locked/),
  ]);
  // Seven new cards and lin.
  expect(stored()?.asset_cards).toHaveLength(8);
});
