/*
 * States, for each type of card, which fields are always told to a writer and which topics can be
 * looked up later. The types above the table tie it to the card schemas: a core path must name a
 * real field of that very card type, so renaming a schema field stops this table from compiling.
 * The table holds only labels, paths and render modes; it reads no card itself.
 */
import type { AssetCard, AssetCardType } from "../setting-cards/card-records";

/**
 * Picks the one member of the union whose `type` matches. Without it, keyof would see only the
 * fields that all cards share, and a path such as ["landmarks"] would not compile.
 */
type CardOfType<Type extends AssetCardType> = Extract<AssetCard, { type: Type }>;

/** A field of the card, or one within a group of the card. */
type FieldPath<Card> = {
  /**
   * Makes the allowed paths for each field, then joins them into one union through the index
   * below. For a location that gives ["landmarks"] as well as ["basics", "scale"]. The -? keeps
   * undefined out of the union, as the fields are optional, and NonNullable strips null and
   * undefined from a group so that keyof can see its members. Paths go two steps deep at most.
   */
  [Field in keyof Card & string]-?: readonly [Field] | readonly [Field, keyof NonNullable<Card[Field]> & string];
}[keyof Card & string];

/**
 * In the table, "text" goes with fields that hold one string and "list" with arrays of strings:
 * basics.scale is text, landmarks is a list. The compiler does not link the mode to the field, so
 * check the schema when adding an entry.
 */
export type FieldRender = "text" | "list";

/**
 * The Card parameter has paths checked against one card type, so a rule cannot borrow a path of a
 * character. The queryable entries are plain strings for reading: the group names in their
 * brackets are not checked and must be changed by hand when a group is renamed. The table is
 * mapped over all card types, so a new type does not compile until it has an entry.
 */
interface CoreFieldSpec<Card> {
  /** What every prompt tells of the card. */
  coreFields: readonly { label: string; path: FieldPath<Card>; render: FieldRender }[];
  /** What is looked up when a scene needs it. */
  queryableFields: readonly string[];
}

/** The few fields of each type that a writer must never get wrong. */
export const CORE_FIELD_SPEC: { readonly [Type in AssetCardType]: CoreFieldSpec<CardOfType<Type>> } = {
  character: {
    coreFields: [
      { label: "核心欲望", path: ["desireAndBottomline", "coreDesire"], render: "text" },
      { label: "核心恐惧", path: ["desireAndBottomline", "coreFear"], render: "text" },
      { label: "OOC 锚点", path: ["desireAndBottomline", "oocAnchors"], render: "list" },
      { label: "核心性格", path: ["personality", "coreTraits"], render: "list" },
    ],
    queryableFields: [
      "表层 vs 内在真相（personality）",
      "能力与代价（abilities）",
      "背景事件（background）",
      "声线行为（voice）",
    ],
  },
  golden_finger: {
    coreFields: [
      { label: "类型", path: ["basics", "type"], render: "text" },
      { label: "核心能力", path: ["abilitySystem", "coreAbility"], render: "text" },
      { label: "能力边界", path: ["abilitySystem", "boundaries"], render: "text" },
      { label: "硬性限制", path: ["limitations", "hardLimits"], render: "text" },
      { label: "使用代价", path: ["limitations", "usageCost"], render: "text" },
    ],
    queryableFields: [
      "起源（origin）",
      "成长系统（growthSystem）",
      "持有者关系（holderRelation）",
      "平衡设计（balance）",
    ],
  },
  rule: {
    coreFields: [
      { label: "规则定义", path: ["definition", "description"], render: "text" },
      { label: "适用边界", path: ["boundaries", "applicableBoundary"], render: "text" },
      { label: "漏洞·灰色地带", path: ["boundaries", "loopholes"], render: "list" },
    ],
    queryableFields: ["运作机制（mechanism）", "代价后果（costs）", "认知分布（cognition）"],
  },
  location: {
    coreFields: [
      { label: "类型", path: ["basics", "type"], render: "text" },
      { label: "规模", path: ["basics", "scale"], render: "text" },
      { label: "氛围关键词", path: ["environment", "moodKeywords"], render: "list" },
      { label: "地标", path: ["landmarks"], render: "list" },
    ],
    queryableFields: ["环境详述（environment）", "生态（ecology）", "历史（history）"],
  },
  organization: {
    coreFields: [
      { label: "类型", path: ["basics", "type"], render: "text" },
      { label: "核心信条", path: ["ideology", "coreBelief"], render: "text" },
      { label: "公众形象", path: ["ideology", "publicImage"], render: "text" },
      { label: "隐藏面目", path: ["ideology", "hiddenFace"], render: "text" },
      { label: "绝对底线", path: ["ideology", "bottomLine"], render: "list" },
    ],
    queryableFields: ["结构（structure）", "资源（resources）", "历史（history）", "文化（culture）"],
  },
  prop: {
    coreFields: [
      { label: "类型", path: ["basics", "type"], render: "text" },
      { label: "核心功能", path: ["mechanics", "coreFunction"], render: "text" },
      { label: "限制与代价", path: ["mechanics", "limitations"], render: "text" },
    ],
    queryableFields: [
      "外观（appearance）",
      "运作条件（mechanics）",
      "价值（value）",
      "起源（origin）",
      "社会文化（socioCulture）",
    ],
  },
  visual_motif: {
    coreFields: [
      { label: "类型", path: ["basics", "type"], render: "text" },
      { label: "核心意象", path: ["definition", "coreImagery"], render: "text" },
      { label: "抽象含义", path: ["definition", "abstractMeaning"], render: "text" },
      { label: "叙事功能", path: ["narrativeFunction"], render: "list" },
    ],
    queryableFields: [
      "感官细节（sensoryDetails）",
      "变体系统（variants）",
      "主题映射（themeMapping）",
      "设计约束（designConstraints）",
    ],
  },
  lore: {
    coreFields: [
      { label: "类型", path: ["basics", "type"], render: "text" },
      { label: "可信度", path: ["basics", "credibility"], render: "text" },
      { label: "真相层级", path: ["truth", "levels"], render: "text" },
      { label: "核心元素", path: ["storyBody", "coreElements"], render: "list" },
    ],
    queryableFields: [
      "故事本体（storyBody）",
      "版本系统（versionSystem）",
      "传播生态（transmission）",
      "未解之谜（unsolvedMysteries）",
    ],
  },
};
