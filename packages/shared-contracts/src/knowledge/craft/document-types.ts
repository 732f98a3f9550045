/*
 * Offers the starting types for craft documents and renders them as one text block, a heading
 * followed by the vocabulary lines. The list is plain data without a schema, so nothing here
 * refuses a type outside it.
 */
import { type VocabularyEntry, vocabularyLines } from "../../record-rules/vocabulary";

/** Where to begin when a craft document is given its type. */
export const CRAFT_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "shuangdian", gloss: "爽点：3 层满足感机制（即时/累积/终极），先抑后扬等情绪回报模式" },
  { value: "jinzhishao", gloss: "金手指：主角核心外挂/特权体系（7 类 8 字段：来源/限制/代价/成长等）" },
  { value: "playbook", gloss: "题材 playbook：题材套路手册（7 组题材 + kessam 11 元素 + 8 病态规避）" },
  { value: "qiaoduan", gloss: "桥段：可复用情节单元（Polti 36 + YY 103 + narrative_function 8 + Swain 6 拍）" },
  { value: "jiezou", gloss: "节奏：章节节奏范式（黄金 300 字 + FORMULA_MAP + 6 钩子）" },
  { value: "liliang", gloss: "力量体系：4 范式（修炼/科技/血脉/契约等力量进阶模型）" },
  { value: "pattern", gloss: "6 结构 pattern：6 种叙事结构 pattern 的 craft 内容（与 scene_graph 结构种子互补）" },
  { value: "character", gloss: "角色设计(OC)：人设 craft（原型/弧模式/声线/欲望向量/成长轨迹/OOC 规避）" },
  { value: "uncategorized", gloss: "兜底：无法归入上述 8 类的 craft 文档" },
];

/**
 * The last gloss speaks of the 8 types above it, so a new type belongs before it and changes that
 * number.
 */
export function formatCraftTypeVocab(): string {
  return `【craft_type 词表（先验，可超出--按词表值起步，也可自造更精确的值）】\n${vocabularyLines(CRAFT_TYPE_VOCAB)}`;
}
