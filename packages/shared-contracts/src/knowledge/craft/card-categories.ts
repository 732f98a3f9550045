import { z } from "zod";
import { type VocabularyEntry, vocabularyLines } from "../../record-rules/vocabulary";

/** The closed list under which craft cards are filed. What stands before the colon of a gloss is the category's name. */
export const CRAFT_CARD_CATEGORIES = [
  { value: "qingxu", gloss: "情绪手法：情绪点设计/情绪动态/情绪回报模式（先抑后扬等）" },
  { value: "xinxicha", gloss: "信息差：信息释放时序与读者-角色认知落差操控" },
  { value: "fubi", gloss: "伏笔：伏笔埋设/回收与长期承诺管理" },
  { value: "qiaoduan", gloss: "桥段：可复用情节单元（与 doc 级 craft_type qiaoduan 同语义不同粒度）" },
  { value: "jiegou", gloss: "结构：叙事结构/多线组织/章节结构" },
  { value: "huoke", gloss: "获客漏斗：书名/简介/开篇的读者获取打法" },
  { value: "qidaigan", gloss: "期待感管理：期待建立/维持/兑现与节奏调剂（epics「期待感节奏」= 本类，写死等价）" },
  { value: "jiegoudafa", gloss: "结构打法：同类场景变奏/固定调度模式等可复用调度打法" },
  { value: "zaogeng", gloss: "造梗与社区互动：梗的制造与读者社区互动打法" },
  { value: "shijieguan", gloss: "世界观容纳度：世界观可扩展性/容纳新设定元素的打法" },
  { value: "manzu", gloss: "满足感分层：即时/累积/终极三层满足感机制" },
  {
    value: "renshe",
    gloss:
      "人设：人物对照组/角色声纹等人物设计手法（承接 epics 散并指派；与 doc 级 craft_type character 同域不同 slug）",
  },
  { value: "sucai", gloss: "素材：描写词汇/题材素材等原料性条目" },
] as const satisfies readonly VocabularyEntry[];

export const CRAFT_CARD_CATEGORY_VALUES = CRAFT_CARD_CATEGORIES.map(({ value }) => value);
export const craftCardCategorySchema = z.enum(CRAFT_CARD_CATEGORY_VALUES);
export type CraftCardCategory = z.infer<typeof craftCardCategorySchema>;

export function craftCategoryGlossLabel(category: string): string {
  const gloss = CRAFT_CARD_CATEGORIES.find(({ value }) => value === category)?.gloss ?? category;
  return gloss.split("：")[0] || gloss;
}

/** The categories as a prompt shows them to the model that files a claim. */
export function formatCraftCardCategories(): string {
  const heading = "【手艺卡大类词表（受控——只能在此 13 类内选择，禁自造类目；词表外主张走词目提案）】";
  // Remarks for those who keep the vocabulary say nothing to a model.
  const plain = CRAFT_CARD_CATEGORIES.map(({ value, gloss }) => ({
    value,
    gloss: gloss.replace(/（[^（）]*(?:epics|doc )[^（）]*）$/, ""),
  }));
  return `${heading}\n${vocabularyLines(plain)}`;
}
