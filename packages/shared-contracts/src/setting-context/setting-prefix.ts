import type { z } from "zod";
import type { AssetCardType, assetCardSchema } from "../setting-cards/card-records";
import { resolveTier } from "../setting-cards/card-tier";
import type { creativeBriefSchema } from "../story-planning/creative-brief";
import type { worldSettingSchema } from "../story-planning/world-setting";
import { recordOf, trimmedUnlessBlank } from "../text/record";
import { CORE_FIELD_SPEC, type FieldRender } from "./core-fields";
import type { SettingPrefixItem } from "./prefix-item";

/** The project's settings as they were stored, unchecked. */
export interface StoredSettings {
  asset_cards?: unknown;
  world_setting?: unknown;
  creative_brief?: unknown;
}

type StoredCard = z.input<typeof assetCardSchema>;
type StoredWorldSetting = z.input<typeof worldSettingSchema>;
/** The author's first idea has no place here, so it need not be there. */
type StoredCreativeBrief = Partial<z.input<typeof creativeBriefSchema>>;

/** Higher comes first. */
export const PRIORITY = {
  inventory: 100,
  worldSetting: 90,
  creativeBrief: 85,
  goldenFinger: 80,
  character: 75,
  rule: 70,
  otherCore: 65,
} as const;

/** The part that stays the same from call to call stands before the breakpoint, where the provider can cache it. */
export const SETTING_CONTEXT_LAYOUT = "prefix|breakpoint|suffix";

export interface SettingContext {
  stablePrefix: SettingPrefixItem[];
  dynamicSuffix: string;
  layout: typeof SETTING_CONTEXT_LAYOUT;
}

/** What changes from scene to scene is looked up by the agents, so nothing follows the breakpoint. */
export function compileSettingContext(project: StoredSettings): SettingContext {
  return { stablePrefix: compileSettingPrefix(project), dynamicSuffix: "", layout: SETTING_CONTEXT_LAYOUT };
}

/**
 * The heart of the settings for every prompt. It stays small and changes rarely: all cards are listed, but only core
 * cards are described, and those only by their core fields. Throws on fields of another shape than their records have.
 */
export function compileSettingPrefix(project: StoredSettings): SettingPrefixItem[] {
  // Checking all cards against their records would drop every one of them for one that is damaged.
  const cards = (project.asset_cards ?? []) as StoredCard[];
  const worldSetting = project.world_setting as StoredWorldSetting | null | undefined;
  const creativeBrief = project.creative_brief as StoredCreativeBrief | null | undefined;
  return [
    buildInventoryItem(cards),
    worldSetting ? buildWorldSettingItem(worldSetting) : undefined,
    creativeBrief ? buildCreativeBriefItem(creativeBrief) : undefined,
    ...describedCards(cards).map(buildCoreCardItem),
  ]
    .filter((item) => item !== undefined)
    .sort((a, b) => b.priority - a.priority);
}

/** Of each type that is core by default. */
const MOST_DESCRIBED_BY_DEFAULT = 40;

/**
 * The core cards that are still in use. A long novel has hundreds of characters that nobody has called core or micro: the
 * first ones of a type are those that it is about.
 */
export function describedCards<Card extends { type?: unknown; tier?: unknown; status?: unknown }>(
  cards: readonly Card[],
): Card[] {
  const counts = new Map<unknown, number>();
  return cards.filter((card) => {
    if (card.status === "deprecated") return false;
    if (card.tier === "core" || resolveTier(card) === "micro") return card.tier === "core";
    const count = (counts.get(card.type) ?? 0) + 1;
    counts.set(card.type, count);
    return count <= MOST_DESCRIBED_BY_DEFAULT;
  });
}

export function buildInventoryItem(cards: readonly StoredCard[]): SettingPrefixItem | undefined {
  if (cards.length === 0) return undefined;
  const described = new Set(describedCards(cards));
  const lines = [
    "设定资产清单（name · type · tier）：",
    ...cards.map((card) => {
      const line = `- ${card.name} · ${card.type} · ${described.has(card) ? "core" : "micro"}`;
      return card.status === "deprecated" ? `${line}（作者已弃用）` : line;
    }),
    "（micro 卡仅在此列出，详细经 query_story 工具按需检索；core 卡见下方核心字段。）",
  ];
  return prefixItem("设定目录", PRIORITY.inventory, lines);
}

export function buildWorldSettingItem(worldSetting: StoredWorldSetting): SettingPrefixItem | undefined {
  const lines = labelledLines("- ", [
    ["世界前提", trimmedUnlessBlank(worldSetting.premise)],
    ["时代", trimmedUnlessBlank(worldSetting.era)],
    ["世界承诺（impossible list）", joined(worldSetting.world_constitution, "；")],
  ]);
  return lines.length > 0 ? prefixItem("世界设定", PRIORITY.worldSetting, lines) : undefined;
}

export function buildCreativeBriefItem(brief: StoredCreativeBrief): SettingPrefixItem | undefined {
  const commitments = brief.commitments?.map(({ type, content }) => `${type}（${content}）`);
  const lines = labelledLines("- ", [
    ["题材", trimmedUnlessBlank(brief.genre)],
    ["主题", trimmedUnlessBlank(brief.theme)],
    ["基调", trimmedUnlessBlank(brief.tone)],
    ["受众", trimmedUnlessBlank(brief.audience)],
    ["篇幅", trimmedUnlessBlank(brief.length)],
    ["情节结构 pattern", trimmedUnlessBlank(brief.structure_pattern)],
    ["题材标签", joined(brief.genre_tags, "、")],
    ["承诺", joined(commitments, "；")],
    ["力量体系类型", trimmedUnlessBlank(brief.power_system_type)],
    ["情绪弧模板", trimmedUnlessBlank(brief.emotion_arc_template)],
    ["爽点偏好", joined(brief.shuangdian_preferences, "、")],
    ["绝不能写", joined(brief.taboos, "；")],
    ["作者的其他要求", joined(brief.userConstraints, "；")],
  ]);
  return lines.length > 0 ? prefixItem("创作 Brief 核心设定", PRIORITY.creativeBrief, lines) : undefined;
}

export function buildCoreCardItem(card: StoredCard): SettingPrefixItem {
  const { coreFields, queryableFields } = CORE_FIELD_SPEC[card.type];
  const fieldLines = labelledLines(
    "  - ",
    coreFields.map(({ label, path, render }) => [label, renderFieldValue(getPath(card, path), render)]),
  );
  const lines = [
    ...labelledLines("", [
      ["概要", trimmedUnlessBlank(card.summary)],
      ["故事功能", trimmedUnlessBlank(card.narrative?.storyFunction)],
      ["核心冲突", trimmedUnlessBlank(card.narrative?.coreConflict)],
    ]),
    ...(fieldLines.length > 0 ? ["核心字段：", ...fieldLines] : []),
    `可查详情（按需经 query_story 工具检索，entry_type=${card.type}）：${queryableFields.join("、")}；长 form 设定散文（settings/*.md）亦可经 query_story 检索。`,
  ];
  return prefixItem(`${card.name}（${card.type} 核心设定）`, priorityForCoreCard(card.type), lines);
}

export function priorityForCoreCard(type: AssetCardType): number {
  if (type === "golden_finger") return PRIORITY.goldenFinger;
  if (type === "character") return PRIORITY.character;
  return type === "rule" ? PRIORITY.rule : PRIORITY.otherCore;
}

export function getPath(value: unknown, path: readonly string[]): unknown {
  return path.reduce((step, key) => recordOf(step)?.[key], value);
}

/** Undefined where the field says nothing. A text may stand where a list is expected, never the other way round. */
export function renderFieldValue(raw: unknown, render: FieldRender): string | undefined {
  if (render === "list" && Array.isArray(raw)) return joined(raw.map(trimmedUnlessBlank).filter(Boolean), "、");
  return trimmedUnlessBlank(raw);
}

function prefixItem(label: string, priority: number, lines: readonly string[]): SettingPrefixItem {
  return { label, content: lines.join("\n"), priority, type: "custom" };
}

/** One line for each label that has a value. */
function labelledLines(lead: string, entries: readonly (readonly [string, string | undefined])[]): string[] {
  return entries.flatMap(([label, value]) => (value === undefined ? [] : [`${lead}${label}：${value}`]));
}

function joined(items: readonly unknown[] | undefined, separator: string): string | undefined {
  return items && items.length > 0 ? items.join(separator) : undefined;
}
