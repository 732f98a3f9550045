/*
 * Holds the system prompt and builds the user prompt with which a model files one claim under a
 * category and a term, or proposes a new term. Both speak of the same list of terms, so their
 * wording has to agree.
 */
import { type CraftClaim, type CraftTerm, formatCraftCardCategories, type Material } from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../../models/model-gateway/text-only";
import { buildProvenanceBlock } from "./material-information";

/**
 * The count 13 is written into the text twice while the categories come from
 * formatCraftCardCategories, so a change there has to be followed here.
 */
export const CATEGORIZATION_SYSTEM_PROMPT = `你是手艺卡主张的归类员。每条主张都要归进一份受控的两级词表：先是大类，只能是下面 13 类之一；再是大类里的词目，从随输入给出的 active 词目清单里选。你只归类，不改写主张。
${formatCraftCardCategories()}
- 优先从清单里选最贴切的词目，回答一个 JSON 对象：category 是大类的英文代号，termId 是清单里的词目编号，照抄，confidence 是 0 到 1 的小数。category 必须是这个词目自己的大类；清单之外的 termId 会让整个回答作废。例如：{"category":"renshe","termId":"term-1a2b3c4d","confidence":0.86}
- 清单里确实没有合适的词目时，才提一个新词目：JSON 对象里写 proposedTerm，它含 category（13 个代号之一，不能自造大类）和 name（简短的中文词目名，说的是一种手法，不是这一条主张的标题），另写 confidence。例如：{"proposedTerm":{"category":"qingxu","name":"先抑后扬"},"confidence":0.7}
- confidence 是你对这次归类的把握。它只决定作者先审哪一张，不会让任何归类自动通过，所以照实写。
${TEXT_ONLY}
只输出这一个 JSON 对象，前后不带别的字，也不加代码围栏。`;

const CORRECTIVE_NOTE =
  "上一次的回答不能用：termId 不在上面的清单里，或者和词目的大类对不上。这次从清单里照抄一个 termId，category 写同一行的大类；词表里确实没有合适的词目，就用 proposedTerm 的形式提一个新词目。";

/** `corrective`: the first answer was of no use. */
export function buildCategorizationUserPrompt(
  { condensed, points, scenarios }: CraftClaim,
  activeTerms: readonly CraftTerm[],
  corrective: boolean,
  material: Material,
): string {
  // Empty points or scenarios leave out their whole line, and the corrective note comes last,
  // after an empty line, on the second attempt.
  return [
    buildProvenanceBlock(material),
    "【active 词目清单（termId | 大类 | 词目名）】",
    ...activeTerms.map(({ termId, category, name }) => `${termId} | ${category} | ${name}`),
    "",
    "【待归类主张】",
    `主张：${condensed}`,
    ...(points.length > 0 ? [`操作要点：${points.join("；")}`] : []),
    ...(scenarios.length > 0 ? [`适用场景：${scenarios.join("；")}`] : []),
    ...(corrective ? ["", CORRECTIVE_NOTE] : []),
  ].join("\n");
}
