import { z } from "zod";
import { group, text, texts } from "./field-kinds";

/** The protagonist's special power. Its limits and costs matter most: a power without them makes a flat story. */
export const goldenFingerFieldsSchema = z.object({
  basics: group({
    aliases: texts.describe("正文里会出现的其他称呼"),
    type: text.describe("金手指的类型"),
    unique: z.boolean().optional().describe("是否世间仅此一份"),
    awakeningTime: text.describe("何时觉醒"),
    essence: text.describe("给持有者带来哪种不对称：信息、时间、规则或资源"),
    packaging: text.describe("以什么样的外在形式出现"),
  }),
  abilitySystem: group({
    coreAbility: text.describe("唯一的核心能力"),
    derivedAbilities: texts.describe("衍生能力，各自写明解锁条件、消耗、冷却与上限"),
    ultimateAbility: text.describe("终极能力，没有就不填"),
    boundaries: text.describe("做不到什么"),
  }),
  growthSystem: group({
    mode: text.describe("成长方式"),
    resources: text.describe("靠什么成长"),
    stages: text.describe("从初始形态到完全形态的各个阶段"),
    pacing: text.describe("成长快慢"),
  }),
  limitations: group({
    hardLimits: text.describe("不可逾越的上限"),
    usageCost: text.describe("每次使用的代价：即时、延迟、累积、极端"),
    conditionLimits: text.describe("在什么条件下才生效"),
    cognitiveLimits: text.describe("持有者对它的误解"),
    emotionalMoralLimits: text.describe("情感与道德上的限制"),
  }),
  origin: group({
    origin: text,
    keyPastEvents: texts,
  }),
  worldRelation: group({
    legality: text.describe("在这个世界里合法还是被禁"),
    powerSystemPosition: text.describe("在力量体系中的位置"),
    uniqueness: text.describe("与其他力量有何不同"),
  }),
  holderRelation: group({
    attitudeEvolution: text.describe("持有者对它的态度如何变化"),
    dependency: text.describe("持有者依赖它到什么程度"),
    identity: text.describe("它怎样影响持有者的自我认知"),
    sentience: text.describe("有没有自主意识；有的话可以另建一张角色卡"),
  }),
  balance: group({
    coreLogic: text.describe("一句话说清平衡思路"),
    mechanism: text.describe("靠什么维持平衡"),
    unsolvableDilemma: text.describe("它解决不了的核心困境"),
    shuangdianAndNuedian: text.describe("带来的爽点与虐点，以及两者的节奏"),
  }),
});
