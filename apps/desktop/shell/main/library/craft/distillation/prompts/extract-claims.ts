/*
 * Asks a model to cut reusable writing claims out of a material, one portion at a time. The system
 * prompt fixes the shape of the answer; the user prompt supplies source information and numbered
 * paragraphs, to which the answer's paraRange points back.
 */
import { type Material, numberedParagraphs, type ParagraphBlock, type ParagraphRange } from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../../models/model-gateway/text-only";
import { buildProvenanceBlock } from "./material-information";

/**
 * The end of a paraRange is exclusive, in the rule and in the example: paragraphs 12 and 13 are
 * start 12, end 14. Code that reads the answer must count the same way, and the quote is asked for
 * verbatim because it is to be looked up in the text.
 */
export const CLAIM_EXTRACTION_SYSTEM_PROMPT = `你是写作经验文档的蒸馏员。文档可能是讲座、访谈、评论，或整理过的字幕转写；你从里面切出可以复用的写作手艺，改写成手艺卡上的主张，让写小说的 AI 照着就能用。你不评价讲者，也不补自己的经验。
一条就是一个完整的招式：主张，加上它的操作要点、适用场景和反例。宁大勿碎：同一招的细节合成一条，讲了两招才切成两条。每三千字大约三到八条，以内容为准，不凑数；寒暄、自我介绍、广告和没有讲出做法的感慨不切。
每条都有下面七个字段，一个也不能少：
- paraRange：主张依据的段落，写成 {"start":起始段落号,"end":结束段落号}。end 不算在内：依据 P12 和 P13 两段，写 {"start":12,"end":14}；只依据 P12，写 {"start":12,"end":13}。只能用输入里【P…】标出的段落号。
- quote：从这几段里逐字抄下的原文，抄关键的一两句就够。连标点和错字都照抄，不改写，不省略，不把两处的话拼在一起；程序会回原文查找，找不到的整条作废。
- condensed：把主张浓缩成一段条理清楚的话，先说怎么做，再说为什么。意思不变，保留讲者的神韵和整体经验；不加原文没有的观点和信息，也不丢关键信息。离开原文也要读得懂，不写“讲者认为”“如上所述”。
- points：操作要点，一步一项。原文讲了才写，没讲就给 []。
- scenarios：适用的场景，同样只写原文讲到的，没有就给 []。
- counterexamples：反例或常见的误用，同样只写原文讲到的，没有就给 []。
- tags：自由标签，题材、场景、流派、强度、形式，哪个角度有用就写哪个，不受词表限制；没有就给 []。
${TEXT_ONLY}
只输出一个纯 JSON 数组，元素就是上面的字段；前后不写说明，不加代码围栏。文字里要用引号就写“”，原文里的英文直引号写成 \\"，不在文字中间换行。没有可切的内容就输出 []。下面的例子只示范格式，里面的话不要带进答案：
[{"paraRange":{"start":12,"end":14},"quote":"别急着让他赢，先让看的人替他憋一口气。","condensed":"主角翻盘之前，先让读者替他憋屈：把不公平写到具体的人和事上，再给回击。憋得越具体，翻盘时越痛快。","points":["让欺负人的一方占着理","回击用前面出现过的东西"],"scenarios":["打脸桥段","比试开场"],"counterexamples":["连着三章只受气，读者会先走"],"tags":["情绪","升级流"]}]`;

/** Ends the second prompt for a portion. */
export const CLAIM_EXTRACTION_CORRECTION =
  "【注意】你上一次的回答读不出来：它是空的、没有写完，或者不是 JSON 数组。请重新切一遍，只输出一个完整的 JSON 数组；怕写不完，就只留最重要的几条，每条写短。没有可切的内容就输出 []。";

/** One portion of the material. Paragraphs keep the numbers that they have in the whole text. */
export function buildClaimExtractionUserPrompt(
  derivedText: string,
  blocks: readonly ParagraphBlock[],
  segment: ParagraphRange,
  material: Material,
): string {
  // The whole text is handed over with the range, so the numbers need no shifting back.
  return [
    buildProvenanceBlock(material),
    "【正文片段（【P段落号】标记每段开始；段落号是全文档全局编号）】",
    numberedParagraphs(derivedText, blocks, segment),
  ].join("\n");
}
