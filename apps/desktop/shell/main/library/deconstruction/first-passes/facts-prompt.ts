/*
 * Holds the instructions for reading a chapter and builds the question for one segment of it. The
 * fixed part explains the six fields of the reply and ends with an example. The part that changes
 * gives the dictionary, the synopses of the chapters before and the numbered paragraphs, in that
 * order.
 */
import {
  type DeconDictionaryEntry,
  numberedParagraphs,
  type ParagraphRange,
  vocabularyLines,
} from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { CITATION_FORM } from "../pass-frame/cited-items";
import type { Book } from "../pass-frame/open-pass";
import { DECON_INFO_GAP_VOCAB } from "../questionnaires/vocabularies";

/**
 * Turned into text by JSON.stringify, so the example stands on a single line, as the prompt
 * demands of the reply. The second event has no kernel field, which shows that the field is left
 * out rather than set to false.
 */
const EXAMPLE = JSON.stringify({
  synopsis: "田秀禾到白茅渡赎父亲的船，发现船底换过一块板。她没有声张，照原价付了钱。",
  entities: [
    { name: "田秀禾", type: "person", paraRange: { start: 12, end: 13 }, quote: "田秀禾把定钱码在桌上" },
    { name: "白茅渡", type: "place", paraRange: { start: 12, end: 13 }, quote: "白茅渡一早就起了雾" },
  ],
  events: [
    {
      what: "田秀禾发现父亲的船被人换过底板",
      paraRange: { start: 15, end: 17 },
      quote: "只有这一块是新刨的",
      kernel: true,
    },
    { what: "田秀禾照原价付钱，把船赎了回来", paraRange: { start: 21, end: 22 }, quote: "她一文也没有少给" },
  ],
  relationshipEdges: [
    {
      from: "邱老六",
      to: "田秀禾",
      kind: "债主",
      paraRange: { start: 13, end: 14 },
      quote: "你爹欠我的，一笔一笔都在这儿",
    },
  ],
  foreshadowPlanted: [
    { hint: "新底板背面刻着一个没人认得的字", paraRange: { start: 16, end: 17 }, quote: "板子背面像是刻了个字" },
  ],
  infoGap: [{ type: "爽感预期", paraRange: { start: 21, end: 22 }, quote: "邱老六只当她什么也没看见" }],
});

/**
 * Some numbers here are also kept by code: the three hundred items are the limit of the chapter
 * pass, and the three sentences are where a synopsis is cut. In this template a doubled backslash
 * reaches the model as a single one.
 */
export const DECON_P1B_SYSTEM_PROMPT = `你是小说拆解里事实层的提取员。你一章一章地读，把作者日后分析结构、伏笔和人物要用的材料登记下来；这不是写给读者看的剧情简介，也不评价写得好不好。
${TEXT_ONLY}
正文里没有的，不编，也不靠你对这本书的印象去补。
每次只回复一个 JSON 对象，有下面六项。后五项都是列表，没有可记的就给 []：
- synopsis：这一章的情节，一到三句话，写谁做了什么、结果怎样。不能空着：只有卷名或作者留言、没有故事的一章，照实写一句，如“只有卷名”。
- entities：出场或被提到的实体，每个有 name、type、paraRange、quote。type 从 person（人物）、place（地点）、item（物品）、organization（组织）、concept（概念）里选。name 优先用词典里的写法，各章才对得上；词典里没有的实体也要记，照正文的写法。“他”“众人”“那老头”不是名字，不记。同一个名字只记一次。
- events：事件，每个有 what、paraRange、quote，核心事件另加 "kernel":true。what 用一句话说清谁做了什么。删掉这件事，全书主线就断了，才算核心事件；其余的不写 kernel 这一项。
- relationshipEdges：两个实体之间的关系，每条有 from、to、kind、paraRange、quote。from 和 to 写实体的名字，kind 是一个短词，如“师徒”“仇敌”“盟友”。
- foreshadowPlanted：这一章新埋下的伏笔，每条有 hint、paraRange、quote。只记埋，不记收：前文的伏笔在这里揭开，不算。
- infoGap：信息差，每处有 type、paraRange、quote。type 只能从这六个词里选：
${vocabularyLines(DECON_INFO_GAP_VOCAB)}
每一条都要指得出原文在哪里，缺了位置或者对不上的，程序会扔掉：
${CITATION_FORM}
只记日后用得上的：实体一般不超过三十个，事件三到十件，其余每项最多五六条。整份超过三百条，这一章就作废。
整个对象写在一行里，不缩进；前后不写说明，不加代码围栏。自己的话里要用引号就写“”，原文里的英文直引号写成 \\"，文字中间不换行。下面的例子只示范格式，里面的人和事不要带进答案：
${EXAMPLE}`;

export interface FactsQuestion {
  dictionary: readonly DeconDictionaryEntry[];
  /** Of the chapters before, each with its label. */
  synopses: readonly string[];
  /**
   * Only the text and its blocks are needed, so a caller need not have a whole book at hand.
   */
  book: Pick<Book, "derived" | "blocks">;
  segment: ParagraphRange;
}

/**
 * An empty dictionary gets a line that says so, while missing synopses take their heading with
 * them. The first chapter thus has no section about earlier ones.
 */
export const buildDeconFactsUserPrompt = ({ dictionary, synopses, book, segment }: FactsQuestion): string =>
  [
    ...(dictionary.length > 0
      ? [
          "【实体词典（名字 | 类型）——名字优先用这里的写法，各章保持一致】",
          ...dictionary.map(({ name, type }) => `${name} | ${type}`),
        ]
      : ["【实体词典是空的——照常提取实体，名字以正文为准】"]),
    "",
    ...(synopses.length > 0 ? ["【最近几章的概要——只供了解前情，不是本章的内容】", ...synopses, ""] : []),
    "【本章正文（每段开头用【P段落号】标记；段落号是全文档全局编号）】",
    numberedParagraphs(book.derived, book.blocks, segment),
  ].join("\n");
