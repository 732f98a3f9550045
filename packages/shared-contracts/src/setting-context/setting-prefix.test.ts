/*
 * Pins down the settings text that goes at the head of each prompt: which cards are described, in
 * what order, and how fields, brief and world become lines. Most cases compile a small project and
 * compare labels, priorities or whole contents, so a change of wording or separator shows up here.
 * The last one calls renderFieldValue directly.
 */
import { expect, test } from "vitest";
import { compileSettingContext, compileSettingPrefix, renderFieldValue } from "./setting-prefix";

/**
 * The name doubles as id, and fields are spread last, so a test can add or override any of them.
 */
const card = (name: string, type: string, fields: object = {}) => ({ id: name, name, type, ...fields });
/**
 * The closing line of a rule card. It depends on the card's type alone, so a card with no usable
 * fields still has it.
 */
const pointer =
  "可查详情（按需经 query_story 工具检索，entry_type=rule）：运作机制（mechanism）、代价后果（costs）、认知分布（cognition）；长 form 设定散文（settings/*.md）亦可经 query_story 检索。";

test("a project without settings has no prefix", () => {
  // An empty world and a brief with nothing but rawRequirement yield no lines, and an item without
  // lines is left out.
  expect(
    compileSettingContext({ asset_cards: [], world_setting: {}, creative_brief: { rawRequirement: "x" } }),
  ).toEqual({ stablePrefix: [], dynamicSuffix: "", layout: "prefix|breakpoint|suffix" });
});

test("all cards are listed, core cards are described, the most important first", () => {
  const prefix = compileSettingPrefix({
    asset_cards: [
      card("城", "location", { tier: "core" }),
      card("甲", "character"),
      card("乙", "character"),
      card("路人", "character", { tier: "micro" }),
      card("剑", "prop"),
      card("系统", "golden_finger"),
    ],
    world_setting: { premise: "灵气复苏" },
    creative_brief: { genre: "玄幻" },
  });
  // Sorting is by priority and keeps the given order among equals: 甲 stays before 乙 at 75, while
  // 城, first in the list, falls to the end with 65.
  expect(prefix.map(({ label, priority }) => [label, priority])).toEqual([
    ["设定目录", 100],
    ["世界设定", 90],
    ["创作 Brief 核心设定", 85],
    ["系统（golden_finger 核心设定）", 80],
    ["甲（character 核心设定）", 75],
    ["乙（character 核心设定）", 75],
    ["城（location 核心设定）", 65],
  ]);
  // The inventory keeps the stored order and shows the tier that results: 甲 has none of its own
  // and becomes core, 剑 becomes micro.
  expect(prefix[0]?.content).toBe(
    [
      "设定资产清单（name · type · tier）：",
      "- 城 · location · core",
      "- 甲 · character · core",
      "- 乙 · character · core",
      "- 路人 · character · micro",
      "- 剑 · prop · micro",
      "- 系统 · golden_finger · core",
      "（micro 卡仅在此列出，详细经 query_story 工具按需检索；core 卡见下方核心字段。）",
    ].join("\n"),
  );
});

test("of hundreds of characters only the first are described, and those that the author has called core", () => {
  // Only card 250 carries a tier. It is accepted before the counting, so it takes none of the 40
  // places.
  const cards = Array.from({ length: 300 }, (_, at) =>
    card(`第${at}人`, "character", at === 250 ? { tier: "core" } : {}),
  );
  const [inventory, ...described] = compileSettingPrefix({ asset_cards: cards });
  // The number in each label identifies its card: 0 to 39 fill the default places, then 250
  // follows.
  expect(described.map(({ label }) => /\d+/.exec(label)?.[0])).toEqual([...Array(40).keys(), 250].map(String));
  expect(inventory?.content).toContain("- 第39人 · character · core\n- 第40人 · character · micro\n");
});

test("a card that the author has given up is listed as such and not described", () => {
  // The deprecated status is tested before the tier, so even an explicit core does not get this
  // card described.
  const [inventory, ...described] = compileSettingPrefix({
    asset_cards: [card("旧主角", "character", { tier: "core", status: "deprecated" }), card("甲", "character")],
  });
  expect(described.map(({ label }) => label)).toEqual(["甲（character 核心设定）"]);
  expect(inventory?.content).toContain("- 旧主角 · character · micro（作者已弃用）\n- 甲 · character · core\n");
});

test("a core card tells what it has, and where the rest is", () => {
  // Blank values are mixed in on purpose: a blank text gives no line, and blank entries disappear
  // from a list before it is joined.
  const full = card("血契", "rule", {
    summary: " 以血立约 ",
    narrative: { storyFunction: "枷锁", coreConflict: " " },
    definition: { description: "违约者死" },
    boundaries: { applicableBoundary: "", loopholes: ["", " 假死 ", "代签"] },
  });
  // The slice skips the inventory. The second card has null where a record is expected, and the
  // path into it ends in undefined instead of throwing.
  const contents = compileSettingPrefix({ asset_cards: [full, card("空", "rule", { definition: null })] })
    .slice(1)
    .map(({ content }) => content.split("\n"));
  expect(contents).toEqual([
    [
      "概要：以血立约",
      "故事功能：枷锁",
      "核心字段：",
      "  - 规则定义：违约者死",
      "  - 漏洞·灰色地带：假死、代签",
      pointer,
    ],
    [pointer],
  ]);
});

test("the brief and the world are told line by line", () => {
  const prefix = compileSettingPrefix({
    world_setting: { premise: " ", era: " 民国 ", world_constitution: ["死者不复生", "无神"] },
    creative_brief: {
      theme: "复仇",
      genre_tags: ["玄幻", "系统"],
      commitments: [
        { type: "HE", content: "终成眷属" },
        { type: "CP", content: "不拆" },
      ],
      shuangdian_preferences: [],
      taboos: ["虐猫"],
      userConstraints: ["不用第一人称", "不写梦"],
    },
  });
  expect(prefix.map(({ content }) => content)).toEqual([
    "- 时代：民国\n- 世界承诺（impossible list）：死者不复生；无神",
    "- 主题：复仇\n- 题材标签：玄幻、系统\n- 承诺：HE（终成眷属）；CP（不拆）\n- 绝不能写：虐猫\n- 作者的其他要求：不用第一人称；不写梦",
  ]);
});

test("a list never stands where a text is expected", () => {
  // An array passes only where the render is list; the number in the last case is dropped because
  // it is no text.
  expect(renderFieldValue(["甲"], "text")).toBeUndefined();
  expect(renderFieldValue(" 甲 ", "list")).toBe("甲");
  expect(renderFieldValue(["", "  ", 3], "list")).toBeUndefined();
});
