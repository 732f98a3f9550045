/*
 * Words the question that has a model sort candidate names into five kinds of entity, and checks
 * the reply against the candidates. Both the schema and the list of names have to hold for every
 * entry, or the reply counts as unusable and gives undefined. An empty array is a valid answer and
 * means that no candidate is an entity.
 */
import {
  bracketSpan,
  type DeconDictionaryEntry,
  deconDictionaryEntrySchema,
  parseJson,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { type NameCandidate, totalCountOf } from "./name-candidates";

export const DECON_P1A_SYSTEM_PROMPT = `你是小说实体词典的分类员。程序按出现频次和命名句式，从整本小说里捞出一张候选名词表交给你。表里有真名字，更多的是杂词：普通词、动作、半截名字、名字连着旁边的字。
${TEXT_ONLY}
你的任务是从表里挑出真正的实体，每个归进下面五类中的一类：
- person（人物）：有名字的人，专指某一个人的绰号和称呼；有名字、会行事的兽和器灵也算
- place（地点）：有名字的城镇、山水、国家、楼阁、秘境
- item（物品）：有名字的兵器、丹药、法宝、书册、船只
- organization（组织）：门派、家族、官署、商号、军队
- concept（概念）：这本书特有的功法、境界、血脉、制度
规则：
- 只从候选表里选，名字一字不改地照抄，不补全，不纠正，不自造。表里只有“阿贵”，就写“阿贵”，不写“周阿贵”。输出里只要有一个表外的名字，整份输出作废。
- 不是实体的不写：普通词、动作、时间，还有谁都能用的称呼，如“掌柜”“师兄”“老头”。
- 同一个人的全名和小名都在表里，就各写一条，这里不合并。
- 每个实体写成一个对象，有 name（名字）、type（上面五个英文词之一）、confidence（把握，0 到 1 的小数）。confidence 只用来给人工审核排先后，不会因为它高就自动采纳；拿不准的实体照写，分数给低些。
只输出一个纯 JSON 数组，全部写在一行里，不缩进；前后不写说明，不加代码围栏。一个实体也没有就输出 []。下面的例子只示范格式，里面的名字不是从你的表里来的，不要照抄：
[{"name":"周阿贵","type":"person","confidence":0.95},{"name":"白茅渡","type":"place","confidence":0.9},{"name":"漕帮","type":"organization","confidence":0.6}]`;

export const REJECTED_CLASSIFICATION =
  "注意：上一次输出包含候选表之外的名字或坏形状条目，已被整体拒收。只能输出候选表内的名字。";

/**
 * The number in front is the place within the list passed in, so it starts at 0 again for each
 * batch. Replies refer to the name, not to this number.
 */
export const buildDeconDictionaryUserPrompt = (candidates: readonly NameCandidate[]): string =>
  [
    "【候选表（序号 | 名字 | 出现频次）】",
    ...candidates.map((candidate, at) => `${at} | ${candidate.name} | ${totalCountOf(candidate)}`),
    "",
    `共 ${candidates.length} 行候选。挑出其中的实体并分类，输出 JSON 数组。`,
  ].join("\n");

const entriesSchema = z.array(deconDictionaryEntrySchema);

/** Undefined for a reply that breaks the rules anywhere: a model that invents one name has not read the table. */
export function parseDeconDictionaryClassifyResponse(
  reply: string,
  candidateNames: ReadonlySet<string>,
): DeconDictionaryEntry[] | undefined {
  const entries = entriesSchema.safeParse(parseJson(bracketSpan(reply, "[") ?? "")).data;
  if (!entries?.every(({ name }) => candidateNames.has(name))) return undefined;
  const named = new Set<string>();
  // A Set returns itself from add, which is truthy, so the first entry of a name stays and later
  // ones go. Of A, B, A the reply keeps A and B, with the type and confidence of the first A.
  return entries.filter(({ name }) => !named.has(name) && named.add(name));
}
