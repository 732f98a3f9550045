/*
 * Asks a model for entries on the setting out of numbered paragraphs, and reads its reply. One
 * system prompt serves the three domains; the user prompt opens with what sets the domain apart.
 * The numbers shown there come back in paraRanges. The parser looks at the form alone, and whether
 * numbers and quotes fit the text is for its caller to check.
 */
import { bracketSpan, characterBoundary, type DeconCanonDomain, parseJson } from "@tessary/shared-contracts";
import { z } from "zod";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { RANGE_FORM } from "../pass-frame/cited-items";
import { trimmedText } from "./canon-domain";
import { type CandidateParagraph, DECON_P2_RECALL_PARAGRAPH_DISPLAY_CHARS } from "./recalled-paragraphs";

export type RecallDomain = Extract<DeconCanonDomain, "world" | "rule" | "tone">;

const DECON_P2_RECALL_DESCRIPTORS: Readonly<Record<RecallDomain, { goal: string; example: string }>> = {
  world: {
    goal: "世界层面已经立住的设定：地理区域、势力与组织、整体背景",
    example: "白茅渡——大河中段唯一的官渡，两岸分归两个县管",
  },
  rule: {
    goal: "规则层面的设定：这个世界的法则、禁令与约束、等级制度、修炼体系",
    example: "漕帮夜规——戌时以后不载客，犯了的当场除名",
  },
  tone: {
    goal: "叙事的基调、语体和氛围：只看文字怎么写，不看写了什么事，依据落在样本段落上；名字是你起的短标签",
    example: "冷面诙谐——出丑的场面用公文口气写，短句收住，不替人物辩解",
  },
};

/**
 * The second entry has two ranges and no quote, which shows the form of a conclusion drawn from
 * several places.
 */
const EXAMPLE = JSON.stringify({
  entries: [
    {
      name: "白茅渡",
      summary: "大河中段唯一的官渡，北岸归青石县，南岸归柳县，出了人命两边都不管。",
      paraRanges: [{ start: 12, end: 13 }],
      quote: "这一河水，中间劈开是两个县",
    },
    {
      name: "漕帮",
      summary: "管着沿河十二个渡口的船家行会，明面上听官府的，运什么由自己定。",
      paraRanges: [
        { start: 40, end: 42 },
        { start: 97, end: 98 },
      ],
    },
  ],
});

/**
 * The limit of thirty is written out here and has to agree with the cap in recall-domains.ts. As
 * with the portraits, the example must remain the last line.
 */
export const DECON_P2_RECALL_SYSTEM_PROMPT = `你是小说设定档案的整理员。程序从一部小说里召回了一批候选段落，你从中整理出设定条目，以后写这本书的同人时照着查，免得违背原作。你不续写，不评价，也不靠你对这本书的印象去补。
${TEXT_ONLY}
每个条目写成一个对象，有下面四项：
- name：条目名。一个名字只写一条，同名的第二条会被扔掉。
- summary：一两句话，写清书里定下了什么，离开原文也看得懂。写“戌时以后不载客，犯了的当场除名”，不写“介绍了漕帮的规矩”。
- paraRanges：依据在哪些段落，是列表，至少一处。
- quote：支持这一条的一小段原文。
规则：
- paraRanges 里每一处写成 ${RANGE_FORM}引用了候选列表以外的段落，整份输出都会被拒收。依据散在几处就写几个范围，一个范围不跨章。
- quote 从引用的段落里逐字抄，六到三十个字，连标点照抄；不改写，不把两处的话拼在一起。太长的段落只显示一部分，略去的地方用“……”代替，不要跨过它抄。抄错一个字，整条作废。有 quote 的条目算原文明说；没有哪一句直说、要几段合起来才看得出的，是正当的归纳，不写 quote 这一项。
- 候选段落撑不起来的条目不写。条目名用原文自己的叫法，不另起名字；输入开头另有说法的，照那里的。
- 先写最要紧的，一般五到十五条，超过三十条的部分会被扔掉。
只输出一个纯 JSON 对象 {"entries":[…]}，全部写在一行里，不缩进；前后不写说明，不加代码围栏。自己的话里要用引号就写“”，原文里的英文直引号写成 \\"，文字中间不换行。一条也没有就输出 {"entries":[]}。下面的例子只示范格式，里面的地方和规矩不要带进答案：
${EXAMPLE}`;

export const REJECTED_RECALL =
  "注意：上一次输出引用了候选列表之外的段落号或形状坏劣，已被整体拒收。只能引用候选列表中出现的段落号。";

/**
 * Paragraphs go by their number in the whole book, not by their place among the candidates,
 * because the cited ranges are looked up by it.
 */
export function buildDeconRecallUserPrompt(domain: RecallDomain, paragraphs: readonly CandidateParagraph[]): string {
  const { goal, example } = DECON_P2_RECALL_DESCRIPTORS[domain];
  return [
    `【这一次要整理的是${goal}。条目例如：${example}】`,
    "【候选段落（每段开头用【P段落号】标记；段落号是全文档全局编号）】",
    ...paragraphs.map(({ paraIndex, text }) => `【P${paraIndex}】${twoEnds(text)}`),
    "",
    `共 ${paragraphs.length} 段候选。从中整理出条目，输出 JSON 对象。`,
  ].join("\n");
}

/**
 * Of 601 characters the first 300 and the last 300 remain around the mark. The mark is the one the
 * system prompt tells the model not to quote across.
 */
function twoEnds(text: string): string {
  if (text.length <= DECON_P2_RECALL_PARAGRAPH_DISPLAY_CHARS) return text;
  const shown = DECON_P2_RECALL_PARAGRAPH_DISPLAY_CHARS / 2;
  return `${text.slice(0, characterBoundary(text, shown))}……${text.slice(characterBoundary(text, text.length - shown))}`;
}

/**
 * Numbers in quotes and fractions are refused. An empty or reversed range passes here and is
 * turned down when anchors are made.
 */
const rangeSchema = z.object({ start: z.int(), end: z.int() });
/**
 * Bad ranges are dropped one by one, and the entry falls when none is left. An unusable quote
 * becomes undefined, and the entry then counts as inferred.
 */
const entrySchema = z.object({
  name: trimmedText,
  summary: trimmedText,
  paraRanges: z
    .array(z.unknown())
    .transform((ranges) => ranges.flatMap((range) => rangeSchema.safeParse(range).data ?? []))
    .refine((ranges) => ranges.length > 0),
  quote: trimmedText.optional().catch(undefined),
});
export type RecalledEntry = z.output<typeof entrySchema>;

const replySchema = z.object({ entries: z.array(z.unknown()) });

/** Undefined when there is no list of entries; of a list whatever can be used is taken. */
export function parseDeconRecallResponse(reply: string): RecalledEntry[] | undefined {
  const answer = replySchema.safeParse(parseJson(bracketSpan(reply) ?? "")).data;
  // An empty list in the reply gives an empty list, not undefined: finding nothing is a valid
  // answer.
  return answer?.entries.flatMap((entry) => entrySchema.safeParse(entry).data ?? []);
}
