/*
 * Calls the overview tools by name on one planned project in a folder and checks both the replies
 * and what proposals would lead to. Plans are set through plan or findPlan, the replies come back
 * from call, and told collects what the window was sent. Proposals are not stored by the tools, so
 * accepted applies their metadata to a value by hand. The project is shared by all tests, which is
 * why the plan and the messages are reset before each one.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  creativeBriefSchema,
  creativeFieldKeySchema,
  type FieldMetadata,
  fieldPatchEntrySchema,
  outlineV2Schema,
  patchField,
} from "@tessary/shared-contracts";
import { afterAll, beforeEach, expect, it } from "vitest";
import { openPlannedProject } from "../../../../../../tests/support/planned-project";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { createOverviewTools } from "./overview-tools";

const { projectDir, plan, findPlan, stored, call, told, close } = openPlannedProject(createOverviewTools);
const documentFile = join(projectDir, "project.yaml");

// The array is emptied in place because told is the very one that the helper goes on filling; a
// new array would receive nothing.
beforeEach(() => {
  plan({});
  told.length = 0;
});
afterAll(close);

/**
 * Version 3 is the starting point, so a proposal on such a field is expected to carry fieldVersion
 * 4.
 */
const metadata = (more: Partial<FieldMetadata>): FieldMetadata => ({
  version: 3,
  source: "agent",
  locked: false,
  dependsOn: [],
  stale: false,
  ...more,
});

/** The field as it is once the author accepts the proposal. */
function accepted({ metadata }: ToolReply, stored: unknown): unknown {
  // Parsing also proves that the reply has the shape of a patch. generatedBy is taken out of the
  // schema, so a reply need not carry it here.
  const { field, ...patch } = fieldPatchEntrySchema.omit({ generatedBy: true }).parse(metadata);
  return patchField(creativeFieldKeySchema.parse(field), stored, patch).value;
}

it("reads the outline back as it is stored, and proposes only the members that were sent", async () => {
  // Without an outline the answer is a sentence, not JSON, so this has to run before the plan gets
  // one.
  expect((await call("outline_read", {})).output).toBe("项目尚未建立大纲（outline 为空）。");
  const phase = { id: "p1", title: "离岛" };
  const outline = outlineV2Schema.parse({ phases: [phase], main_goal: "寻灯", central_conflict: "灯与海" });
  plan({ outline_v2: outline, field_metadata: { outline: metadata({}) } });
  expect(JSON.parse((await call("outline_read", {})).output)).toEqual(outline);

  // One call covers four cases: a new member is added, an empty text clears main_goal, null leaves
  // central_conflict as stored, and the list of phases is replaced as a whole.
  const next = {
    ending_direction: "灯灭",
    main_goal: "",
    central_conflict: null,
    phases: [phase, { ...phase, id: "p2" }],
  };
  const proposed = await call("outline_update", { outline: next });
  expect(proposed).toMatchObject({
    title: "outline_update",
    output: "大纲更新已备好（共 2 个阶段）。请在大纲面板审阅——确认后写入项目设定。",
    metadata: { type: "field_patch", field: "outline", fieldVersion: 4 },
  });
  // main_goal is gone and central_conflict has survived. The two empty lists were never sent; they
  // come from the schema.
  expect(accepted(proposed, outline)).toEqual({
    phases: next.phases,
    central_conflict: "灯与海",
    ending_direction: "灯灭",
    constraints: [],
    major_turning_points: [],
  });
  // The phase has no id, and the refusal starts with the path to that member.
  const refused = await call("outline_update", { outline: { phases: [{}] } });
  expect(refused).toMatchObject({
    title: "outline_update",
    output: expect.stringMatching(/^大纲更新被拒：phases\.0\.id/),
  });
  // The earlier proposal was not accepted, so p1 is still the stored phase. Sending it again gives
  // an outline equal to the stored one.
  expect((await call("outline_update", { outline: { phases: [phase] } })).metadata).toMatchObject({
    reason: "no_change",
  });
  // The title is the same but the id is not, so p1 counts as left out and the reply warns of it.
  const { output } = await call("outline_update", { outline: { phases: [{ ...phase, id: "p2" }] } });
  expect(output).toMatch(/原有的「离岛」不在新的列表里/);
  // Arguments that were cut off arrive as an empty record.
  for (const params of [{}, { outline: [outline] }])
    await expect(call("outline_update", params)).rejects.toThrow("outline must be an object");
});

it("shows the document's text, and of a long one the beginning", async () => {
  expect((await call("project_meta", {})).output).toBe(readFileSync(documentFile, "utf8"));
  // Each item is 7 characters, so novel runs to about 70,000 and passes the limit for one field.
  // Its neighbours are short and must come through unchanged.
  writeFileSync(
    documentFile,
    `meta:\n  name: 长夜\nnovel:\n${"  - 雨夜\n".repeat(10_000)}creative_brief:\n  tone: 冷\n`,
  );
  const brief = "meta:\n  name: 长夜\nnovel: # 太长，没有列出\ncreative_brief:\n  tone: 冷\n";
  expect((await call("project_meta", {})).output).toBe(brief);
  // Here the length sits in meta, which is exempt from the limit on fields, so the bound on the
  // whole answer has to do the cutting. The indented comment lines begin no field of their own.
  writeFileSync(documentFile, `meta:\n${"  # 雨夜\n".repeat(10_000)}`);
  const { output } = await call("project_meta", {});
  expect(output.length).toBeLessThan(60_000);
  expect(output).toMatch(/^meta:\n(.*\n)*.*其后 \d+ 字未列出。可用 read_file 读取 project\.yaml/);
});

it("proposes the overview's texts as they were given", async () => {
  // The blank genre, the numeric theme and the unknown audience drop out without a refusal. The
  // reply names the rest in the tool's own order, name before tone, and the trailing space in tone
  // is kept.
  expect(
    await call("overview_update", { tone: "冷峻 ", name: "长夜", genre: " ", theme: 3, audience: "青年" }),
  ).toEqual({
    title: "overview_update",
    output: "总览更新已备好（name、tone）。请在总览页审阅——确认后写入项目设定。",
    metadata: expect.objectContaining({ field: "overview", data: { name: "长夜", tone: "冷峻 " } }),
  });
  // With one blank text nothing usable remains, so the reply lists the fields that may be written.
  expect(await call("overview_update", { genre: " " })).toMatchObject({
    title: "overview_update",
    output: expect.stringMatching(/^未提供任何总览字段.+ name、logline/),
  });
});

it("proposes what the genre promises as parts of the brief and of the world", async () => {
  // Of the three, the first alone is a commitment with both type and content. Its weight is
  // dropped, the second lacks content and the third is no record, hence the count of 1 below.
  const commitments = [{ type: "结局", content: "圆满", weight: 2 }, { type: "结局" }, "爽"];
  const update = (params: object) => call("genre_contract_update", params);
  const proposed = await update({ genre_tags: [], commitments, world_constitution: ["死者不复生", ""] });
  // An empty genre_tags list still counts as given, with 0 entries, and the empty rule is left out
  // of world_constitution. The world's part travels as a second patch inside the same metadata.
  expect(proposed).toMatchObject({
    title: "genre_contract_update",
    output:
      "题材承诺更新已备好（genre_tags (0)、commitments (1)、world_constitution (1)）。请在补丁面板审阅——确认后写入项目设定。",
    metadata: {
      worldConstitutionPatch: {
        field: "world_setting",
        data: [{ path: ["world_constitution"], value: ["死者不复生"] }],
      },
    },
  });
  // No brief was stored, so the patch has to produce a full one, with an empty rawRequirement.
  expect(accepted(proposed, undefined)).toMatchObject({
    rawRequirement: "",
    genre_tags: [],
    commitments: [{ type: "结局", content: "圆满" }],
  });

  const brief = creativeBriefSchema.parse({ rawRequirement: "写灯塔", genre_tags: ["悬疑"], tone: "冷" });
  plan({ creative_brief: brief });
  // Members that were not sent, here rawRequirement and tone, stay as they are in the stored
  // brief.
  expect(accepted(await update({ genre_tags: ["武侠"] }), brief)).toEqual({ ...brief, genre_tags: ["武侠"] });
  expect((await update({ genre_tags: ["悬疑"] })).metadata).toMatchObject({ reason: "no_change" });
  // Lists whose entries are all unusable count as not given, unlike the empty genre_tags list
  // above, which is a proposal.
  expect(await update({ genre_tags: [""], commitments: [{}] })).toMatchObject({
    title: "genre_contract_update",
    output: "未提供任何题材承诺字段（genre_tags / commitments / world_constitution），没有可更新的内容。",
  });

  // This plan is a YAML list instead of a record of fields. The reply names the field that could
  // not be consulted: world_setting when the rules come alone, creative_brief as soon as tags come
  // with them.
  findPlan("- 不是设定");
  expect((await update({ world_constitution: [] })).output).toContain("再提交世界设定（world_setting）相关编辑。");
  expect(await update({ world_constitution: [], genre_tags: [] })).toMatchObject({
    title: "genre_contract_update",
    output: expect.stringContaining("再提交创作简报（creative_brief）相关编辑。"),
  });
});

it("asks the window for a passage whose style to imitate", async () => {
  // Trimmed, the prompt has 301 UTF-16 units: 299 characters and an emoji of two. A plain cut at
  // 300 would split the emoji, so 299 are expected.
  await call("request_style_input", { prompt: ` ${"雨".repeat(299)}🌧 ` });
  // A blank prompt doesn't stop the request; the window is asked without one.
  expect((await call("request_style_input", { prompt: " " })).metadata).toEqual({ ok: true });
  const request = { type: "style_input_requested", projectPath: projectDir };
  expect(told).toEqual([{ ...request, prompt: "雨".repeat(299) }, request]);
});

it("clears the marks of stale fields, but not those of fields that the author has locked", async () => {
  const field_metadata = {
    outline: metadata({ stale: true }),
    scene_graph: metadata({ stale: true, locked: true }),
    asset_cards: metadata({ stale: true }),
    world_setting: metadata({}),
  };
  plan({ field_metadata });
  // The order is not that of the metadata above, where scene_graph comes before asset_cards.
  // Locked fields are listed too.
  expect(await call("list_stale_fields", {})).toMatchObject({
    output: "stale 字段候选（3）：outline, asset_cards, scene_graph",
    metadata: { ok: true, staleFields: ["outline", "asset_cards", "scene_graph"] },
  });
  const before = stored()?.meta.version;
  const dismiss = (...fields: unknown[]) => call("dismiss_stale_fields", { fields });

  // world_setting is not stale and scene_graph is locked, so nothing can be cleared. The call
  // still succeeds with ok: true and names what was skipped.
  expect(await dismiss("world_setting", "scene_graph")).toMatchObject({
    output:
      "入参字段全被作者锁定，未 dismiss（需作者先解锁）：scene_graph。\n剩余 stale 字段（3）：outline, asset_cards, scene_graph。",
    metadata: { ok: true, dismissed: [], skipped: ["scene_graph"] },
  });
  expect((await dismiss("world_setting")).output).toMatch(/^入参字段均非 stale（无需 dismiss，幂等无效果）。\n/);
  // Neither call cleared a mark, so the window must not have been told of a changed file.
  expect(told).toEqual([]);

  // "大纲" is no field key and is passed over, while the valid keys beside it are still handled.
  expect(await dismiss("scene_graph", "outline", "大纲")).toEqual({
    title: "dismiss_stale_fields",
    output:
      "已清除 1 个字段的 stale 标记：outline。\n⚠️ 1 个字段被作者锁定，未清除 stale（需作者先解锁）：scene_graph。\n剩余 stale 字段（2）：asset_cards, scene_graph。",
    metadata: {
      ok: true,
      dismissed: ["outline"],
      skipped: ["scene_graph"],
      remainingStale: ["asset_cards", "scene_graph"],
    },
  });
  // The outline's mark is gone but its version is still 3, and the document's own version has not
  // moved either.
  expect(stored()).toMatchObject({
    meta: { version: before },
    field_metadata: { ...field_metadata, outline: metadata({}) },
  });
  // Three calls were made, yet one message is expected, for the one that saved.
  expect(told).toEqual([{ type: "file:changed", projectPath: projectDir, path: "project.yaml" }]);
});

it("says why no mark was cleared", async () => {
  const reasonFor = async (fields: unknown) => (await call("dismiss_stale_fields", { fields })).metadata?.reason;
  // A bare string is not a list, and a list without a single valid key is no better; both give the
  // same reason.
  expect(await reasonFor("outline")).toBe("invalid_fields_param");
  expect(await reasonFor(["大纲"])).toBe("invalid_fields_param");
  findPlan("- 不是设定");
  // The same unreadable plan gives project_missing here because the arguments are valid; arguments
  // are checked before the document is loaded.
  expect(await reasonFor(["outline"])).toBe("project_missing");
  expect((await call("list_stale_fields", {})).metadata).toEqual({
    ok: false,
    reason: "project_missing",
    staleFields: [],
  });
});
