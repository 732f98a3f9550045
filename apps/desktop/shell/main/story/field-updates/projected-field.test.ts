/*
 * Drives the asset card update tool, and once the pacing curve tool, against a project on disk,
 * and compares the replies with what is then stored. A call either comes back as a field patch for
 * the author, with the project file untouched, or writes at once when autoApply is the boolean
 * true. The tests share one project directory, so beforeEach plans the field anew with the lamp as
 * its single card. The later tests cover what must leave the stored cards alone: bad actions, a
 * locked field, a plan that cannot be read.
 */
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { keepProposals } from "@tessary/desktop-agent";
import { assetCardSchema, fieldPatchEntrySchema } from "@tessary/shared-contracts";
import { afterAll, beforeEach, expect, it } from "vitest";
import { openPlannedProject } from "../../../../../../tests/support/planned-project";
import { createFieldUpdateTools } from "./field-update-tools";

const { projectDir, plan, stored, call, fieldEdits, entries, close } = openPlannedProject(createFieldUpdateTools);
const lamp = assetCardSchema.parse({ id: "lamp", type: "prop", name: "铜灯" });
const addRope = { op: "add_card", card: { id: "rope", type: "prop", name: "麻绳" } };
/**
 * The patch entry expected for the rope: the path finds the card by id, and the value is the whole
 * card. toMatchObject also compares the length of arrays, so `data: [newRope]` proves that the
 * untouched lamp is not proposed again.
 */
const newRope = { path: [{ id: "rope" }], value: addRope.card, behind: "" };
const title = "asset_cards_update";
const update = (params: unknown) => call(title, params);

beforeEach(() => plan({ asset_cards: [lamp] }));
afterAll(close);

it("proposes what is new, and writes it only for a plain true", async () => {
  const before = readFileSync(join(projectDir, "project.yaml"), "utf8");
  // The text "true" is not the boolean, so this stays a proposal: one stored lamp and one new rope
  // make the 2 cards of the answer.
  const proposed = await update({ actions: [addRope], autoApply: "true" });
  expect(proposed).toMatchObject({
    title,
    output: expect.stringContaining("资产卡更新已备好：调整后共 2 张卡。"),
    metadata: { type: "field_patch", field: "asset_cards", action: "edit", data: [newRope], fieldVersion: 1 },
  });
  expect(readFileSync(join(projectDir, "project.yaml"), "utf8")).toBe(before);

  // The rope can be added again because the proposal above was not written. The patch also tries
  // to rename the id to "x": the answer lists that key, yet the stored card below keeps the id
  // "lamp".
  const actions = [addRope, { op: "update_card", cardId: "lamp", patch: { id: "x", name: "旧灯" } }];
  expect(await update({ actions, autoApply: true })).toMatchObject({
    output:
      "资产卡已生效（2 项操作 → 调整后共 2 张卡，已写入项目设定并同步更新检索）。\n+ 新增 prop「麻绳」（rope）\n~ 更新 lamp（id, name）",
    metadata: { ok: true, applied: true, actionCount: 2, cardCount: 2 },
  });
  // Writing the cards sets their version to 1, the number the proposal had foretold, and marks the
  // scene graph as stale.
  expect(stored()).toMatchObject({
    asset_cards: [{ ...lamp, name: "旧灯" }, addRope.card],
    field_metadata: { asset_cards: { version: 1, source: "agent" }, scene_graph: { stale: true } },
  });
  // Removing the rope earlier in the same list does not free its id for a new card.
  const taken = await update({ actions: [{ op: "remove_card", cardId: "rope" }, addRope] });
  expect(taken.output).toMatch(/^资产卡更新被拒：add_card 的 id "rope" 已存在。/);
  const next = await update({ actions: [{ op: "remove_card", cardId: "rope" }] });
  // A proposal carries the stored version plus one: 1 was written above, so 2 here, which also
  // shows that the refused call raised nothing.
  expect(next.metadata).toMatchObject({ fieldVersion: 2 });
});

it("makes no second card for somebody who has one, under another name as well", async () => {
  const qin = { id: "qin", type: "character", name: "秦三", basics: { aliases: ["老秦"] } };
  plan({ asset_cards: [assetCardSchema.parse(qin)] });
  const add = (type: string, name: string) => ({ op: "add_card", card: { id: `new-${name}`, type, name } });
  // "老秦" is an alias of the stored character, so the answer points to the card "qin" instead of
  // adding one.
  expect((await update({ actions: [add("character", "老秦")], autoApply: true })).output).toMatch(/「老秦」（qin）/);
  // The same name is free for a location, as the type differs, and "秦四" matches neither the name
  // nor the alias.
  await update({ actions: [add("location", "老秦"), add("character", "秦四")], autoApply: true });
  expect(stored()?.asset_cards?.map(({ id }) => id)).toEqual(["qin", "new-老秦", "new-秦四"]);
});

it("proposes more for what still waits in the conversation, and writes nothing that rests on it", async () => {
  const { metadata } = await update({ actions: [addRope] });
  const patch = fieldPatchEntrySchema.parse({ ...metadata, generatedBy: title });
  const waiting = [{ kind: "plan" as const, createdAt: new Date().toISOString(), patch }];
  // Puts the rope among the waiting proposals of session "s", while project.yaml still holds the
  // lamp alone.
  keepProposals(projectDir, "s", { waiting, answered: [] });
  const actions = [{ op: "update_card", cardId: "rope", patch: { summary: "断过一次。" } }];
  expect(await update({ actions })).toMatchObject({
    metadata: { data: [{ path: [{ id: "rope" }, "summary"], value: "断过一次。" }] },
  });
  // A write at once starts from the stored plan, where there is no rope to update.
  expect((await update({ actions, autoApply: true })).metadata?.applied).not.toBe(true);
  expect(stored()?.asset_cards).toEqual([lamp]);
  // Empties the list again, or later proposals in this session would build on the rope.
  keepProposals(projectDir, "s", { waiting: [], answered: [] });
});

it("changes nothing when one action of a list is wrong, or none came through", async () => {
  const before = stored();
  // A number as name gets past the check of the action's form and fails when the resulting card is
  // checked. Hence the two counts below: `1.card` is the second action, `0.name` the first card.
  const wrongName = { op: "update_card", cardId: "lamp", patch: { name: 3 } };
  const refusals: [params: unknown, output: RegExp][] = [
    [{ actions: [addRope, { op: "add_card", card: { id: "x" } }], autoApply: true }, /操作格式无效（1\.card/],
    [{ actions: [addRope, wrongName], autoApply: true }, /投影后的卡数据校验失败（0\.name/],
    [{ autoApply: true }, /^资产卡更新已跳过：操作列表为空。/],
    [undefined, /^资产卡更新已跳过/],
  ];
  for (const [params, output] of refusals) {
    expect(await update(params)).toMatchObject({
      title,
      metadata: { ok: false },
      output: expect.stringMatching(output),
    });
  }
  // toBe compares identity, so even an equal copy put in place of the stored document would fail
  // here.
  expect(stored()).toBe(before);
});

it("leaves the cards that a locked field refuses to the author, and says of other fields that nothing was written", async () => {
  fieldEdits.toggleFieldLock(projectDir, "asset_cards");
  fieldEdits.toggleFieldLock(projectDir, "pacing_curve");
  const reply = await update({ actions: [addRope], autoApply: true });
  expect(reply).toMatchObject({
    output: expect.stringContaining("（Field asset_cards is locked and cannot be edited）。提议没有丢失"),
    metadata: { type: "field_patch", data: [newRope] },
  });
  // The write was refused by the lock, so the reply must not look like a finished one: it carries
  // the patch for review, and the failure goes to the log.
  expect(reply.metadata).not.toHaveProperty("applied");
  expect(entries.at(-1)).toMatchObject({ msg: "[asset_cards] autoApply landing failed", projectDir });

  const actions = [{ op: "add_point", point: { refId: "e1", intensity: 3 } }];
  expect(await call("pacing_curve_update", { actions, autoApply: true })).toMatchObject({
    title: "pacing_curve_update",
    output: "节奏曲线自动生效失败：Field pacing_curve is locked and cannot be edited。操作已通过校验，但未做任何改动。",
  });
  expect(stored()?.asset_cards).toEqual([lamp]);
});

it("begins no new plan where none can be read", async () => {
  rmSync(join(projectDir, "project.yaml"));
  // Both ways need a readable document, so writing and proposing end in the same refusal.
  for (const autoApply of [true, false]) {
    expect(await update({ actions: [addRope], autoApply })).toMatchObject({
      title,
      output:
        "资产卡更新被拒：项目设定文件无法读取（可能损坏或缺失）；为安全起见拒绝暂存资产卡的增量编辑。请先在项目设定文件中修复或移除损坏的 asset_cards，再重新提交增量编辑。",
    });
  }
});

it("loses none of several updates that run at the same time", async () => {
  const ids = Array.from({ length: 10 }, (_, number) => `card-${number}`);
  // All ten calls start before any is awaited. Reading and writing happen under one project lock;
  // without it several could start from the lamp alone, and the last write would drop the cards of
  // the others.
  await Promise.all(
    ids.map((id) => update({ actions: [{ op: "add_card", card: { ...lamp, id, name: id } }], autoApply: true })),
  );
  expect(stored()?.asset_cards?.map(({ id }) => id)).toEqual(["lamp", ...ids]);
});
