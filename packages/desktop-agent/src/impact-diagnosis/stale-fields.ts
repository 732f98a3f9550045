/*
 * Explains the stale fields to the diagnosis agent by what they hold, since the tool has no record
 * here of what was changed in them.
 */
import type { CreativeFieldKey } from "@tessary/shared-contracts";

/**
 * The record is partial, so a key without an entry still compiles and gets the general wording in
 * `describeStaleFields`.
 */
const DESCRIPTIONS: Partial<Record<CreativeFieldKey, string>> = {
  creative_brief: "创作概要（题材/主题/基调/结构 pattern/禁忌/约束）",
  world_setting: "世界设定（前提/时代/世界宪法/基调规则/开放问题）",
  outline: "大纲（主线/核心冲突/重大转折点/结局方向）",
  episode_outlines: "集纲（分集大纲/伏笔登记/分弧结构）",
  growth_curve: "角色成长弧（伤口/欲望/需要/转折点/终点状态）",
  pacing_curve: "节奏曲线（张弛节奏设计）",
  emotion_curve: "情绪目标弧（per-scene 目标情绪/情绪动态/VAD）",
  asset_cards: "设定卡片（角色/地点/道具/组织/规则/视觉母题/传说/金手指）",
  relationship_graph: "关系图（角色间关系节点+边/关系类型/可见性）",
  promise_registry: "Promise 登记簿（伏笔 plant/payoff/承诺/兑现态）",
  info_release_map: "信息释放图（透露/隐瞒策略/信息操控指令）",
  scene_graph: "场景图（场节点/边/线/结构角色/时间戳）",
};

/** What each of the fields holds, a line each. */
export function describeStaleFields(fields: readonly CreativeFieldKey[]): string {
  return fields.map((field) => `- ${field}：${DESCRIPTIONS[field] ?? "创作数据字段"}`).join("\n");
}
