/*
 * Words the labelling question: a fixed system prompt that defines the seven fields of the answer,
 * and a user prompt with the known names and the numbered paragraphs of one segment. The label
 * words come from the shared lists, and the closing example is built as data, so it is well-formed
 * JSON.
 */
import {
  DECON_EMOTIONAL_BEATS,
  DECON_HOOK_TYPES,
  DECON_PLOT_PHASES,
  DECON_TRANSITION_TYPES,
  type DeconDictionaryEntry,
  numberedParagraphs,
  type ParagraphRange,
} from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { CITATION_FORM } from "../pass-frame/cited-items";
import type { Book } from "../pass-frame/open-pass";

/**
 * Shows the seven fields filled in. Its label words have to come from the shared lists, since a
 * test feeds this example to the reply parser and expects nothing to be dropped.
 */
const EXAMPLE = JSON.stringify({
  hooks: [{ type: "未知悬疑钩", paraRange: { start: 12, end: 13 }, quote: "船底有一块板是新刨的" }],
  transitions: [{ type: "人物转折", paraRange: { start: 27, end: 29 }, quote: "来讨债的人反倒把欠条烧了" }],
  emotionalBeats: [
    { beat: "下行", paraRange: { start: 14, end: 18 }, quote: "她把定钱又数了一遍，还是少三文" },
    { beat: "上行", paraRange: { start: 27, end: 30 }, quote: "满码头的人都给她让出一条道" },
  ],
  plotPhase: "释放",
  highlightSpans: [{ paraRange: { start: 29, end: 30 }, quote: "满码头的人都给她让出一条道" }],
  expositionSpans: [{ paraRange: { start: 20, end: 21 }, quote: "漕帮的规矩，戌时以后不载客" }],
  arcBoundary: { isCandidate: true, confidence: 0.7, signal: "父亲的船赎回来了，她头一回离开渡口" },
});

const oneOf = (values: readonly string[]): string => values.join("、");

/**
 * The counts in the text (eleven hook types, nine transitions, seven beats, four phases) are
 * written out while the words are filled in from the lists, so a changed list needs its sentence
 * changed too. The same goes for the limit of three hundred items, which the pass enforces with
 * its own constant. The example must remain the last line, because the test finds it there. The
 * doubled backslash reaches the model as a single one.
 */
export const DECON_P3A_SYSTEM_PROMPT = `你是小说拆解里的计量标注员。你一章一章地读，把用了手艺的段落标出来：哪里吊着读者，哪里拐了弯，哪里让人痛快。程序拿这些标签去数全书的节奏，所以各章要用同一把尺子；你不评价写得好不好，也不复述剧情。
只标给出的正文，里面没有的，不编，也不靠你对这本书的印象去补。每次只回复一个 JSON 对象，有下面七项。五个列表里没有可标的就给 []：
- hooks：抬高期待、让读者想往下看的段落，每个有 type、paraRange、quote。type 从这十一个词里选：${oneOf(DECON_HOOK_TYPES)}。确实是钩子、只是拿不准哪一型，写 "other"。
- transitions：情节拐弯的段落，每个也有 type、paraRange、quote。type 从这九个词里选：${oneOf(DECON_TRANSITION_TYPES)}。确实拐了弯、只是拿不准哪一型，写 "other"。
- emotionalBeats：带动读者情绪的段落，每个有 beat、paraRange、quote。beat 从这七个词里选：${oneOf(DECON_EMOTIONAL_BEATS)}。这里没有 "other"，归不进去的不标。
- plotPhase：这一章大半处在哪个阶段，从这四个词里选一个：${oneOf(DECON_PLOT_PHASES)}。没有哪个阶段占大半，写 null。
- highlightSpans：爽点，就是读者等到了回报、觉得解气或痛快的段落，每个有 paraRange、quote。只是写得热闹，不算。
- expositionSpans：讲解世界、规则或力量体系的段落，每个有 paraRange、quote。人物顺口提到一个名词，不算。
- arcBoundary：这一章像不像一个新剧情段的开头。剧情段是几万字到十万字、有头有尾的一大段故事；换了大目标、换了地方、换了主要对手，才像开头，换一个场景不算。像，写 {"isCandidate":true,"confidence":0到1的小数,"signal":"一句短的依据"}；不像，写 null。没有分卷的书就按它切段：0.6 以上会在这一章切开，拿不准就写低一些。
每一条指的是原文里的哪里，这样写：
${CITATION_FORM}
五个列表里的每一条都要有 paraRange 和 quote。程序会回原文核对，对不上的扔掉，所以宁少勿错：每一项只标最明显的，一般一到五条。整章超过三百条，这一章就作废。
只标正文坐实了的。作者大概想干什么、后文会怎么写，都不猜。
${TEXT_ONLY}
直接输出这个 JSON 对象，全部写在一行里，不缩进；前后不写说明，不加代码围栏。自己的话里要用引号就写“”，原文里的英文直引号写成 \\"，文字中间不换行。下面的例子只示范格式，里面的人和事不要带进答案：
${EXAMPLE}`;

export interface LabelsQuestion {
  dictionary: readonly DeconDictionaryEntry[];
  book: Pick<Book, "derived" | "blocks">;
  segment: ParagraphRange;
}

/**
 * Without dictionary entries the whole section is left out, heading included. Paragraph numbers
 * run through the entire document, not the segment, so the ranges in a reply can be matched to the
 * book as they are.
 */
export const buildDeconP3aUserPrompt = ({ dictionary, book, segment }: LabelsQuestion): string =>
  [
    ...(dictionary.length > 0
      ? [
          "【实体词典（名字 | 类型）——各章按它认人认物，同一个名字指的是同一个】",
          ...dictionary.map(({ name, type }) => `${name} | ${type}`),
          "",
        ]
      : []),
    "【本章正文（每段开头用【P段落号】标记；段落号是全文档全局编号）】",
    numberedParagraphs(book.derived, book.blocks, segment),
  ].join("\n");
