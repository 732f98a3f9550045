import { type VocabularyEntry, vocabularyLines } from "../record-rules/vocabulary";

// Suggestions for free-text fields of scenes and lines: the planner and the author may use more exact words.

/** What comes of the protagonist's attempt in a scene. */
export const OUTCOME_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "达成", gloss: "得到欲望目标，爽点/满足感" },
  { value: "惨胜", gloss: "得到，但付代价或埋下新隐患" },
  { value: "受挫", gloss: "没得到，情绪下行（压抑/落差/绝望）" },
  { value: "反转", gloss: "突破读者预期，局面逆转" },
  { value: "无冲突", gloss: "非对抗场（铺垫/日常/信息场），无主动尝试结果" },
  { value: "被动", gloss: "主角被动承受，未主动尝试" },
];

/** A scene's part in the rise and fall of tension. */
export const PACING_ROLE_VOCAB: readonly VocabularyEntry[] = [
  { value: "铺垫", gloss: "建场、埋线、蓄势" },
  { value: "推进", gloss: "矛盾递进、节奏加快" },
  { value: "高潮", gloss: "冲突顶点、情绪最高" },
  { value: "喘息", gloss: "支线/日常放缓节奏、调节张力" },
  { value: "收束", gloss: "结局反馈、满足情绪、承上启下" },
];

/** What kind of thread a line is, and what closes it. */
export const MICE_TYPE_VOCAB: readonly VocabularyEntry[] = [
  { value: "世界", gloss: "Milieu；游历一个世界/环境，收束=离开或回归那个世界" },
  { value: "观念", gloss: "Idea；一个悬而未决的观念或谜，收束=真相揭晓/论点落定" },
  { value: "角色", gloss: "Character；一个人的转变，收束=自我认知达成/身份转化" },
  { value: "事件", gloss: "Event；一次打破秩序的事件，收束=新平衡成立" },
];

/** The three vocabularies as the story planner's prompt shows them. */
export function formatNarrativeEnumGuide(): string {
  return [
    "【叙事枚举词表（先验，可超出——按词表值起步，也可自造更精确的值）】",
    `【场·结果类型 outcomeType】本场主角主动尝试的得/失/逆转：\n${vocabularyLines(OUTCOME_TYPE_VOCAB)}`,
    `【场·张弛角色 pacingRole】本场在节奏曲线中的张弛角色：\n${vocabularyLines(PACING_ROLE_VOCAB)}`,
    `【线·叙事单元 mice_type】该线的叙事单元类型 + 怎样才算收束：\n${vocabularyLines(MICE_TYPE_VOCAB)}`,
  ].join("\n\n");
}
