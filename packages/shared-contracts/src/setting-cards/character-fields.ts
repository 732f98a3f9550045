import { z } from "zod";
import { unitInterval } from "../record-rules/field-rules";
import { group, text, texts } from "./field-kinds";

/**
 * The stable core of a character. How the character changes over the story is kept in the growth curve, not here.
 * The descriptions reach the agents that fill in cards.
 */
export const characterFieldsSchema = z.object({
  basics: group({
    aliases: texts.describe("正文里会出现的其他称呼"),
    gender: text,
    orientation: text.describe("性取向，题材需要时填写"),
    age: text.describe("数字、区间或描述均可"),
    race: text.describe("种族或物种"),
    occupation: text,
    faction: text.describe("所属阵营"),
  }),
  personality: group({
    coreTraits: texts.describe("核心性格词"),
    surface: text.describe("外人眼中的性格"),
    innerTruth: text.describe("读者逐渐看清的内在真相"),
    strengths: texts,
    weaknesses: texts,
    emotionElasticity: unitInterval.optional().describe("情绪消退的快慢：0 为创伤后久久不散，1 为来得快去得也快"),
  }),
  desireAndBottomline: group({
    coreDesire: text.describe("最想得到什么"),
    coreFear: text.describe("最害怕什么"),
    oocAnchors: texts.describe("绝不会做的事，写出来就是崩人设"),
  }),
  abilities: group({
    core: texts.describe("核心能力"),
    cost: text.describe("能力的代价或弱点"),
  }),
  voice: group({
    speechStyle: text.describe("怎么说话"),
    behaviorStyle: text.describe("怎么行事"),
  }),
  background: group({
    keyPastEvents: texts.describe("故事开始前的关键经历，包括塑造此人的创伤"),
  }),
  fanficCanon: group({
    canonRef: text.describe("同人：原作中的出处"),
    consistency: text.describe("同人：为何不违背原作"),
    deviation: text.describe("同人：在何处、怎样偏离原作"),
  }),
});
