/*
 * Builds what the model is told when it turns one finding about a novel into a claim filed under a
 * term. The system prompt is fixed when the module loads. The user prompt is put together per
 * finding, and it lists the active terms whose ids the system prompt tells the model to copy.
 */
import { type CraftTerm, type DeconFindings, formatCraftCardCategories } from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";

const EXAMPLE = {
  category: "fubi",
  termId: "term-1a2b3c4d",
  condensed: "让关键道具先以玩具的身份出场两次，到翻盘那一刻读者才不觉得是凑巧。",
  points: ["第一次出场只给它一个无关紧要的用处", "第二次出场换一个人碰它，仍不解释"],
  scenarios: ["主角要靠一件小东西翻盘之前"],
  counterexamples: [],
  tags: ["伏笔", "道具"],
  confidence: 0.82,
};
/**
 * Shown with its outer braces cut off by `slice(1, -1)`, so it reads as the field
 * `"proposedTerm":{...}` that replaces `category` and `termId` in the reply, not as a whole reply.
 */
const EXAMPLE_PROPOSAL = { proposedTerm: { category: "fubi", name: "道具换身份" } };

export const DECON_P6_SYSTEM_PROMPT = `你是拆书落卡的整理员。别人拆一本小说，得到一条关于写法的发现；你把这一条改写成手艺库里的一条主张，再归进受控的两级词表。你不点评这本书，也不添新的发现。
${TEXT_ONLY}

先是大类，只能从下面 13 类里选，写它的英文代号：
${formatCraftCardCategories()}

再是大类里的词目：
- 优先从输入的 active 词目清单里挑最贴切的一个，把它的编号照抄进 termId，category 写清单里同一行的大类。
- 清单以外的 termId 不会被采用，只会当成新词目送去审核，所以不要编编号。
- 清单里确实没有合适的，才不写 category 和 termId，改写 proposedTerm：category 是 13 个代号之一，name 是简短的中文词目名，说的是一类手法，不是这一条发现的标题。例如 ${JSON.stringify(EXAMPLE_PROPOSAL).slice(1, -1)}。大类不能自造。

主张的各项：
- condensed：必填，一两句话。把发现的结论改写成作者拿来就能照做的话，说清怎么做、为了什么效果。保住原意和关键信息，发现里没有的不添。书里的人名地名换成它们在故事里的作用，别的作者没有读过这本书。
  不好用：“作者巧妙地埋下了铜秤这个伏笔。” 好用：“让关键道具先以玩具的身份出场两次，到翻盘那一刻读者才不觉得是凑巧。”
- points：操作要点；scenarios：适合用在哪里；counterexamples：反例或常见的误用。三项都是文字列表，发现里说到了才写，没有就写 []。
- tags：几个自由标签，可以沿用提示里的；没有就写 []。
- confidence：你对这次归类的把握，0 到 1 的小数。它只决定作者先审哪一张，不会让任何一张自动通过，所以照实写。

只回复一个 JSON 对象，写成一行，不缩进，前后不带别的字，也不加代码围栏；文字里的引号用“”。例如（内容是编的，不要搬用）：
${JSON.stringify(EXAMPLE)}`;

/** Ends the second question, when the first reply was of no use. */
export const DECON_P6_CORRECTION =
  "上一次的输出不能用：不是可以解析的 JSON，或者大类不在 13 类之内。这次只输出一个合法的 JSON 对象：termId 从上面的清单里照抄，category 写同一行的大类；清单里确实没有合适的词目，就用 proposedTerm 的形式提一个新词目。";

export interface CondensePromptInput {
  bookTitle: string;
  candidate: Pick<DeconFindings["findings"][number], "insight" | "elaboration" | "evidence" | "craftHint">;
  /**
   * The prompt forbids other ids, so a term left out here can only come back as a proposal or as
   * an id that has to be resolved.
   */
  activeTerms: readonly CraftTerm[];
}

export function buildDeconP6UserPrompt({ bookTitle, candidate, activeTerms }: CondensePromptInput): string {
  const { insight, elaboration, evidence, craftHint } = candidate;
  // Uses `||`, not `??`, so that empty text also shows as （无）. An empty tag list joins to "" and
  // ends there too.
  const orNone = (text: string | undefined): string => text || "（无）";
  // The end of a paragraph range is exclusive, hence `end - 1`: start 4 and end 7 print as P4–P6,
  // and start 0 and end 1 as P0–P0.
  return [
    "【材料信息】",
    `书名：${bookTitle}（拆书来源——主张的证据来自这本书）`,
    "",
    "【待整理的拆书发现】",
    `结论：${insight}`,
    `展开：${elaboration}`,
    "证据引文：",
    ...evidence.map(({ quote, paraRange: { start, end } }) => `- 「${quote}」（段落 P${start}–P${end - 1}）`),
    "",
    "【落卡提示（上游分析的归类建议——供参考，最终归类由你判）】",
    `- 建议大类：${orNone(craftHint?.category)}`,
    `- 词目提示：${orNone(craftHint?.termHint)}`,
    `- 标签：${orNone(craftHint?.tags?.join("、"))}`,
    "",
    "【active 词目清单（termId | 大类 | 词目名）】",
    ...activeTerms.map(({ termId, category, name }) => `${termId} | ${category} | ${name}`),
  ].join("\n");
}
