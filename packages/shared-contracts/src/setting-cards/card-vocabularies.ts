/*
 * Holds lists of suggested values, each with a gloss that explains it. Most lists belong to the
 * `basics.type` text of one card type, one to the essence of a golden finger, and one to no card
 * at all. The card schemas declare these fields as plain text and do not consult the lists, so
 * changing an entry neither breaks nor converts a stored card.
 */
import type { VocabularyEntry } from "../record-rules/vocabulary";

// Suggestions for free-text fields of the cards. The author and the agents may write anything else.

export const LOCATION_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "城市", gloss: "大型聚落" },
  { value: "村庄", gloss: "小型聚落" },
  { value: "要塞", gloss: "军事据点" },
  { value: "遗迹", gloss: "古代/前代遗留" },
  { value: "自然地貌", gloss: "山川/森林/荒野等天然环境" },
  { value: "建筑内部", gloss: "单栋建筑的内部空间" },
  { value: "秘境", gloss: "异空间/隐藏领域" },
];

/**
 * Sorts props by use or nature. How rare an item is has its own field, basics.rarity.
 */
export const PROP_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "武器", gloss: "攻击/战斗器具" },
  { value: "防具", gloss: "防护装备" },
  { value: "消耗品", gloss: "一次性使用物品" },
  { value: "材料", gloss: "原料/资源" },
  { value: "机械", gloss: "机械装置" },
  { value: "文献", gloss: "书籍/卷轴/记录" },
  { value: "货币", gloss: "交易媒介" },
  { value: "遗物", gloss: "古代/神圣遗物" },
];

/**
 * Names the kind of body only; its size goes into basics.scale and its field of activity into
 * basics.domain.
 */
export const ORGANIZATION_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "国家", gloss: "政权实体" },
  { value: "宗教", gloss: "信仰组织" },
  { value: "军事", gloss: "军队/骑士团" },
  { value: "商业", gloss: "商会/公司/公会" },
  { value: "学术", gloss: "学派/研究院" },
  { value: "秘密结社", gloss: "地下/隐秘组织" },
  { value: "家族", gloss: "血缘世族" },
  { value: "帮派", gloss: "江湖/黑道帮会" },
];

/**
 * Tells where a rule comes from or how it binds. Whether it is an axiom or a surface effect
 * belongs in basics.level.
 */
export const RULE_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "自然法则", gloss: "世界底层物理/魔法规律" },
  { value: "神定律法", gloss: "神明/创世者设定的规则" },
  { value: "契约规则", gloss: "契约/誓约的约束机制" },
  { value: "诅咒机制", gloss: "诅咒的运作规则" },
  { value: "社会铁律", gloss: "社会运转的刚性规则" },
  { value: "规则怪谈规则", gloss: "规则怪谈型怪异规则（遵守/违反后果）" },
];

/**
 * The first four values name a sense, the last three a form. The sense through which a motif
 * reaches the reader also has its own field, senseChannel.
 */
export const VISUAL_MOTIF_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "视觉", gloss: "画面意象" },
  { value: "听觉", gloss: "声音意象" },
  { value: "触觉", gloss: "触感意象" },
  { value: "嗅觉", gloss: "气味意象" },
  { value: "动作", gloss: "反复出现的动作" },
  { value: "场景", gloss: "反复出现的场景类型" },
  { value: "数字", gloss: "反复出现的数字符号" },
];

/**
 * Says what kind of tale it is, not whether it is true: a "历史叙事" may have any credibility, which
 * is a separate field.
 */
export const LORE_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "创世神话", gloss: "世界起源神话" },
  { value: "英雄传说", gloss: "英雄人物传说" },
  { value: "历史叙事", gloss: "历史事件叙述" },
  { value: "民间谣言", gloss: "坊间流传/都市传说" },
  { value: "未解之谜", gloss: "谜题型叙事" },
  { value: "预言", gloss: "预兆/预言类" },
  { value: "禁忌故事", gloss: "被禁止流传的故事" },
];

/**
 * The source or form of the power, while the list below names the advantage it gives. The two
 * overlap in wording but not in value: "规则型" belongs here, "规则" there.
 */
export const GOLDEN_FINGER_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "系统型", gloss: "系统面板/任务驱动的外挂" },
  { value: "血脉型", gloss: "血统/血脉觉醒的能力" },
  { value: "器物型", gloss: "依附特定器物的外挂" },
  { value: "知识型", gloss: "前世记忆/超前知识" },
  { value: "规则型", gloss: "操纵/豁免世界规则" },
  { value: "契约型", gloss: "与超凡存在契约" },
  { value: "体质型", gloss: "特殊体质/身体改造" },
];

/** The kind of asymmetry that the power gives its holder. */
export const GOLDEN_FINGER_ESSENCE_VOCAB: readonly VocabularyEntry[] = [
  { value: "信息", gloss: "信息不对称（先知/全知）" },
  { value: "时间", gloss: "时间不对称（回溯/暂停/加速）" },
  { value: "规则", gloss: "规则不对称（豁免/改写/优先）" },
  { value: "资源", gloss: "资源不对称（无限/快速获取）" },
];

/** For the creative brief's kind of power system; no card has such a field. */
export const POWER_SYSTEM_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "修炼", gloss: "境界突破式力量进阶（修真/玄幻常见）" },
  { value: "系统", gloss: "系统面板/任务/数值驱动（网游式金手指常见载体）" },
  { value: "网游", gloss: "游戏世界或游戏化现实（HP/等级/技能树）" },
  { value: "超能", gloss: "异能/超能力体系（觉醒型/变异型）" },
  { value: "无", gloss: "无显式力量体系（现实/纯文学/低魔）" },
];
