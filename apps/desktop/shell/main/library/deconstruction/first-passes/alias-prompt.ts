/*
 * Puts pairs of names before a model and reads back which of them are one entity. A name becomes a
 * short description with its type, its count and its chapters, and two descriptions under a pair
 * id make one line of the question. The reply is taken whole or not at all: one bad entry gives
 * undefined, so that the caller can ask again with the correction. A pair that the reply leaves
 * out is merely absent from the result.
 */
import { bracketSpan, isRecord, parseJson } from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import type { AdjudicationPair } from "./alias-pairs";
import { type EntityObservation, majorityDeconObservationType, totalMentions } from "./entity-observations";

export const DECON_P1C_ADJUDICATE_SYSTEM_PROMPT = `你是实体消歧的裁判。一部小说逐章提取出了许多实体名字，程序把可能重合的配成对交给你。每一对要么是同一个实体的两种写法或别名，要么是两个不同的实体；你只判断是哪一种。判成同一个的，两个名字会并成一条，后面各步都当一个人或一样东西看，并错了很难发现；拿不准就判 false。
${TEXT_ONLY}
看这些线索：
- 同一个实体：两个名字是同一对象的本名、小名、绰号、头衔或异体字写法。例如全名“周阿贵”和简称“阿贵”，“周阿贵”和繁体写法“周阿貴”。同一场里作者一般只用一种叫法，所以两个名字很少总在相同的章里出现；头衔和本名交替着叫的除外。
- 不同的实体：名字像，其实是两个人或两个地方，例如兄弟“周大”和“周二”，“东渡口”和“西渡口”。他们常在相同的章里一起出现，彼此说话做事。一个是人名、另一个是地名或物名的，也是两个实体。
规则：
- 只判给出的编号，每个编号都要有一个结论，也只有一个；不自造编号，不改写名字。漏掉的一对不会合并，多出或重复的编号会让整份输出作废。
- 每个结论写成一个对象：pairId 是编号，照抄成文字，带引号；sameEntity 写 true（同一个）或 false（不同）。
只输出一个纯 JSON 数组，全部写在一行里，不缩进；前后不写说明，不加代码围栏。下面的例子只示范格式：
[{"pairId":"0","sameEntity":true},{"pairId":"1","sameEntity":false}]`;

export const REJECTED_ADJUDICATION = "注意：上一次输出包含未知编号或坏形状条目，已被整体拒收。只能对给出的编号作判定。";

/** A hero is in thousands of chapters, and in dozens of pairs: longer lists show their two ends. */
const CHAPTERS_AT_EACH_END = 50;

/** A name as the question shows it. */
export function describeObservation(observation: EntityObservation): string {
  // The comparator is needed: without it numbers sort as text, and chapter 10 would come before
  // chapter 2.
  const chapters = [...observation.chapters.keys()].sort((a, b) => a - b);
  // With 150 chapters, 0 to 149, this shows 0 to 49, the dots, then 100 to 149. Exactly 100
  // chapters are still shown in full.
  const shown =
    chapters.length > 2 * CHAPTERS_AT_EACH_END
      ? [...chapters.slice(0, CHAPTERS_AT_EACH_END), "……", ...chapters.slice(-CHAPTERS_AT_EACH_END)]
      : chapters;
  const type = majorityDeconObservationType(observation);
  return `${observation.name} | ${type} | ${totalMentions(observation)} 次 | 章 ${shown.join(",")}`;
}

export const buildDeconAdjudicationUserPrompt = (
  pairs: readonly AdjudicationPair[],
  describe: (name: string) => string,
): string =>
  [
    "【待判名字对（编号 | 名字 A | 类型 | 出现次数 | 出现的章 | 名字 B | 类型 | 出现次数 | 出现的章）】",
    ...pairs.map(({ pairId, a, b }) => `${pairId} | ${describe(a)} | ${describe(b)}`),
    "",
    `共 ${pairs.length} 对。对每一对判定是否为同一实体，输出 JSON 数组。`,
  ].join("\n");

/** By pair id, whether the two are one. Undefined for a reply that breaks the rules anywhere. */
export function parseDeconAdjudicationResponse(
  reply: string,
  pairIds: ReadonlySet<string>,
): Map<string, boolean> | undefined {
  const answer = parseJson(bracketSpan(reply, "[") ?? "");
  if (!Array.isArray(answer)) return undefined;
  const verdicts = new Map<string, boolean>();
  for (const verdict of answer) {
    const { pairId, sameEntity } = isRecord(verdict) ? verdict : {};
    if (typeof pairId !== "string" || typeof sameEntity !== "boolean") return undefined;
    // An id from outside the question, or a second verdict on the same pair, rejects the whole
    // reply, even if the two verdicts agree.
    if (!pairIds.has(pairId) || verdicts.has(pairId)) return undefined;
    verdicts.set(pairId, sameEntity);
  }
  return verdicts;
}
