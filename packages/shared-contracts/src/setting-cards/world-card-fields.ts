/*
 * Declares the fields that belong to one type of card only, for locations, props, organizations,
 * rules, visual motifs and lore. The card schemas merge each shape into the common base and add
 * the literal `type`, so nothing here repeats id, name or summary. Every field may be missing, and
 * a whole group may be null, but a text or list may not, whether inside a group or beside one.
 * Parsing drops members that are not declared, so removing a field here also removes its stored
 * value the next time a card is parsed. CORE_FIELD_SPEC reaches into these groups by name.
 */
import { z } from "zod";
import { group, text, texts } from "./field-kinds";

// The cards of the world around the characters: what the reader senses, how a thing works and what it costs, and
// what is believed against what is true. The descriptions reach the agents that fill in cards.

export const locationFieldsSchema = z.object({
  basics: group({
    aliases: texts.describe("正文里会出现的其他称呼"),
    type: text.describe("地点类型"),
    scale: text.describe("面积、人口、体量感"),
    region: text.describe("所属地区"),
  }),
  environment: group({
    terrain: text,
    climate: text,
    palette: text.describe("色调"),
    lighting: text,
    sound: text,
    smell: text,
    moodKeywords: texts.describe("氛围词"),
  }),
  ecology: group({
    economy: text,
    society: text,
    culture: text,
  }).describe("聚落才需要：人们怎样在这里生活"),
  history: group({
    origin: text,
    keyPastEvents: texts,
    currentSituation: text.describe("故事开始时的局面"),
  }),
  landmarks: texts.describe("标志性的去处"),
});

/**
 * Card patches work along these groups. A patch of { value: { demanders: ["甲"] } } replaces the
 * list of demanders and keeps economic and scarcity, while { value: null } removes the group. The
 * core fields take coreFunction and limitations from mechanics, so those two names are tied to
 * that table.
 */
export const propFieldsSchema = z.object({
  basics: group({
    aliases: texts.describe("正文里会出现的其他称呼"),
    type: text.describe("物品类型"),
    rarity: text,
    system: text.describe("所属的体系或系列"),
  }),
  appearance: group({
    dimensions: text.describe("尺寸、重量、材质、结构"),
    visual: text,
    sound: text,
    touch: text,
    smell: text,
    moodKeywords: texts.describe("氛围词"),
  }),
  mechanics: group({
    coreFunction: text.describe("核心功能"),
    workingPrinciple: text.describe("怎样起作用"),
    useConditions: text.describe("对使用者、消耗或充能、环境的要求"),
    limitations: text.describe("硬限制、副作用与禁忌，也就是它的代价"),
  }),
  origin: group({
    creation: text.describe("何人何时何地、为何、用什么、怎样制成"),
    keyPastEvents: texts,
    currentState: text,
  }),
  value: group({
    economic: text,
    scarcity: text,
    demanders: texts.describe("谁想得到它"),
  }).describe("珍贵或被争夺的物品才需要"),
  socioCulture: group({
    symbolism: text,
    perception: text.describe("世人怎样看它，可以与真相不同"),
    culturalLinks: texts,
  }).describe("有文化分量的物品才需要"),
});

/**
 * Headquarters holds the name of a location card as plain text, not its id, so renaming that card
 * leaves this text as it was. memberProfile stands beside the groups: it may be missing, but null
 * is refused. A card patch may still send null for it, because the patch step deletes the member
 * before the list is validated.
 */
export const organizationFieldsSchema = z.object({
  basics: group({
    aliases: texts.describe("正文里会出现的其他称呼"),
    shortName: text,
    type: text.describe("组织类型"),
    scale: text.describe("规模等级"),
    domain: text.describe("活动领域"),
    headquarters: text.describe("总部所在，写地点卡的名称"),
  }),
  ideology: group({
    coreBelief: text,
    goalHierarchy: text.describe("目标的主次"),
    publicImage: text.describe("对外展示的官方面孔"),
    hiddenFace: text.describe("不为人知的真实面孔"),
    bottomLine: texts.describe("绝对的底线与禁忌，破了就不像这个组织"),
    internalDisputes: texts,
  }),
  structure: group({
    powerStructure: text,
    decisionMechanism: text,
    factions: texts.describe("内部派系"),
  }),
  resources: group({
    manpower: text,
    economy: text.describe("财力，包括软肋"),
    military: text.describe("武力，包括底牌与软肋"),
    technology: text,
    intelligence: text.describe("掌握哪些情报，包括盲区"),
  }),
  history: group({
    origin: text,
    keyPastEvents: texts,
  }),
  culture: group({
    symbols: texts,
    internalCulture: text,
    taboos: texts,
  }),
  memberProfile: text.describe("普通成员的典型样貌；有名有姓的成员另建角色卡"),
});

/**
 * Unlike locations, props and organizations, a rule has no aliases in its basics, and the same
 * holds for motifs and lore. Aliases sent for such a card are dropped in parsing, so cardAliases
 * finds none on it. The `type` within basics is free text and has no say in which schema checks
 * the card; that is decided by the `type` at the top.
 */
export const ruleFieldsSchema = z.object({
  basics: group({
    type: text.describe("规则类型"),
    scope: text.describe("在哪里、对谁有效"),
    level: text.describe("底层公理、衍生规则或表层现象"),
  }),
  definition: group({
    description: text,
    formalExpression: text.describe("形式化的表述，有才填"),
    nature: text.describe("是否绝对、可感知、可理解、可操控"),
  }),
  mechanism: group({
    trigger: text,
    process: text,
    result: text,
    executor: text.describe("由谁或什么来执行"),
  }),
  boundaries: group({
    applicableBoundary: text.describe("适用到哪里为止"),
    knownExceptions: texts,
    loopholes: texts.describe("漏洞与灰色地带"),
    paradoxes: texts,
  }),
  costs: group({
    violationConsequence: text.describe("违反的后果"),
    exploitationCost: text.describe("利用它的代价"),
    abuseConsequence: text.describe("滥用的后果"),
  }),
  ecologicalImpact: text.describe("这条规则怎样塑造了世界"),
  cognition: group({
    levels: text.describe("认知层次：不知、知其然、知其所以然、知其边界、能够改写"),
    misconceptions: texts,
    infoControl: text.describe("谁在掌控这些知识，怎样掌控"),
  }),
  origin: group({
    origin: text,
    keyPastEvents: texts,
  }),
});

/**
 * narrativeFunction is a list at the top of the card, so the single text "伏笔" is refused where
 * ["伏笔"] passes, and its path in the core fields has one step instead of two. Variants are plain
 * texts too: each entry of `list` carries its situation, sense and meaning in one string, with no
 * members to patch separately. Changing one variant means sending the whole list again.
 */
export const visualMotifFieldsSchema = z.object({
  basics: group({
    type: text.describe("母题类型"),
    senseChannel: text.describe("通过哪种感官抵达读者"),
    level: text.describe("覆盖范围：全书、一段剧情、一个角色或一处地点"),
    frequency: text,
  }),
  definition: group({
    coreImagery: text.describe("核心意象"),
    abstractMeaning: text.describe("主要含义、次要含义、反转含义"),
    rationale: text.describe("为什么偏偏是这个意象"),
  }),
  sensoryDetails: group({
    visual: text,
    sound: text,
    touch: text,
    smell: text,
    synesthesia: text.describe("感官交织之处"),
  }),
  variants: group({
    list: texts.describe("各个变体，写明情境、感官、含义变化与情感色彩"),
    evolutionLogic: text.describe("变体随故事怎样演变"),
  }),
  narrativeFunction: texts.describe("叙事作用：伏笔、呼应、强化、转折、揭示、终局收束"),
  themeMapping: group({
    surface: text,
    middle: text,
    deep: text,
  }).describe("由表及里承载的主题"),
  designConstraints: group({
    antiAbuse: text.describe("怎样避免用滥"),
    taboos: texts,
    degradationWarning: text.describe("意象失去力量的征兆"),
  }),
});

/**
 * `truth` is a group here, while the truth in the common secrets is one text. A card may fill
 * both, and the schema does not compare them. Levels is a single text that describes all the
 * layers, which is why the core fields render it as text and not as a list. Impact,
 * unsolvedMysteries and emotionalAtmosphere lie outside the groups and so may be missing but not
 * null.
 */
export const loreFieldsSchema = z.object({
  basics: group({
    type: text.describe("传说类型"),
    genre: text.describe("故事体裁"),
    spread: text.describe("流传范围"),
    credibility: text.describe("可信度，从公认史实到纯属虚构或无从判定"),
    period: text.describe("所属年代"),
  }),
  storyBody: group({
    fullVersion: text.describe("完整的故事正文"),
    coreElements: texts.describe("不可缺少的要素"),
    storyType: text,
  }),
  versionSystem: group({
    versions: texts.describe("各个版本，写明讲述者、差异、缘由与可信度"),
    relations: text.describe("哪个版本最古老、最接近真相、流传最广、最危险"),
  }),
  transmission: group({
    tellingMethod: text,
    distortionPattern: text.describe("流传中怎样走样"),
    infoControl: text.describe("谁在压制或引导它，包括地下版本"),
  }),
  truth: group({
    levels: text.describe("真相的层次：大众相信的、知情者知道的、作者设定的、有意留白的"),
    gap: text.describe("真相与传说的差距"),
    evidence: texts,
  }).describe("传说背后的真相，以此处为准，优先于 secrets.truth"),
  impact: text.describe("这个传说给世界带来的影响，例如信仰之力"),
  unsolvedMysteries: texts.describe("仍未解开的谜"),
  emotionalAtmosphere: text,
});
