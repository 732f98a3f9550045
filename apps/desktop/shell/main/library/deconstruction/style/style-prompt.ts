/*
 * Holds the wording of the style question and turns the measured numbers into lines of text. The
 * table of guidance is the source of the section keys: the system prompt lists them from it, and
 * the set that filters the reply is made from it, so what is asked for and what is accepted stay
 * the same. The system prompt is put together once, when the module loads, and holds nothing about
 * a particular book; that goes into the user prompt.
 */
import type { DeconDistribution, DeconStatsPayload, DeconStyleSectionKey } from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import type { StyleSample } from "./style-samples";

export type WrittenSectionKey = Exclude<DeconStyleSectionKey, "stats" | "excerpt" | "appendix">;

/**
 * The type demands an entry for each key that the model writes. The order here is the order in the
 * prompt, which adds the full stop after each text. The prompt also says in words that there are
 * eleven keys, so that number has to follow the table.
 */
const SECTION_GUIDANCE: Record<WrittenSectionKey, string> = {
  voice:
    "声音画像。叙述者是个什么样的人，对人物是护着、笑话还是冷眼看，对读者是讲给熟人听还是考他。先用一两句定调，再展开。只要材料看得出来，这一节就要写",
  syntax: "句法与文字节奏。长句短句怎么搭，标点有什么习惯，情绪一紧一松时句子跟着怎么变。用机械统计的数字作底",
  narrative: "叙事节奏。什么时候换挡，哪些事拉长了写，哪些事一笔带过",
  dialogue: "对话。一句话多长，各人有什么口头习惯，话里藏话的密度，两个人说话时有没有较劲",
  description: "描写的取舍。写什么，略什么；外貌、环境、动作各占多少地方，在什么时候出现",
  imagery: "意象与比喻思维。比喻多密，拿哪些行当、物件来打比方，为什么偏挑这些",
  emotion: "情绪手法。直说心情、写身体反应、只给一个动作，三样各占多少，情绪最后落在哪里",
  info: "信息处理。一件事什么时候让读者知道，一次给多少，哪里故意空着",
  character: "人物呈现法。人物靠什么立起来：动作、心里话、对话，还是别人怎么看他；头一次出场怎么写",
  expectation: "期待管理。章首章尾拿什么勾住人，许下的事隔多久兑现一次",
  prohibitions: "禁则。用这个声音写的人不能做什么。从这本书始终没有做过的事里推，并说出原该怎样写",
};

/**
 * A set of plain strings, so that a key from a reply can be looked up before it is known to be a
 * section key.
 */
export const DECON_STYLE_LLM_KEY_SET: ReadonlySet<string> = new Set(Object.keys(SECTION_GUIDANCE));

/**
 * `satisfies` rejects a key that the model may not write. The prompt shows this through
 * `JSON.stringify`, on one line and without a fence, just as it demands of the reply.
 */
const EXAMPLE = {
  sections: {
    voice:
      "叙述者像个蹲在门口剥豆子的老街坊，见过世面，不急着下判断。人物犯傻时，他只报账不嘲笑：「三百文，买了一把没有柄的伞」（第 12 章，弧首）。写到人物出丑，先把价钱、件数说清楚，评语留给读者。",
    emotion:
      "难过几乎不直说，多用手上的活来顶。娘走的那天，儿子把碗洗了两遍（第 40 章，弧尾）。该哭的地方，给人物一件做不完的小事，写到他停手为止。",
    prohibitions: "不替人物总结道理。抽样段里每次争吵都停在一句没答完的话上，所以吵完就换场，不加一段回味。",
  },
} satisfies { sections: Partial<Record<WrittenSectionKey, string>> };

export const DECON_P4_STYLE_SYSTEM_PROMPT = `你是小说拆解里的风格分析员。你给这本书写一份风格画像，读它的是想写出同样声音的作者和写作模型：他们没有读过这本书，只照你写的做。你不评好坏，也不讲情节。

输入有三样：
- 机械统计：由代码数出来，直接采信，不重算，也不改动数字。
- 基调参考：从这本书的设定里整理出来的基调。它和抽样段对不上时，以抽样段为准。
- 原文抽样段：取自各弧的开头、中间、结尾和高潮，是你唯一能引用的原文。〔〕里写的是它的出处。

只回复一个 JSON 对象，写成一行，前后不带别的字，也不加代码围栏。形状是 {"sections":{…}}，键只能用下面十一个，值是一段文字；引用原文用「」，文字里不出现英文双引号，也不换行。材料不足以支撑的一节，整节不写，不留空值。
${Object.entries(SECTION_GUIDANCE)
  .map(([key, guidance]) => `- ${key}：${guidance}。`)
  .join("\n")}

每一节这样写：
- 两到六句，对着动笔的人说话：多用什么，到了这种时候怎么做，避开什么。
- 每个观察都举抽样段作证，引一小句原话，注明是哪一章。材料里没有的，不编。
- 说到别人能照做为止。不好用：“语言细腻，节奏张弛有度。” 好用：“难过不直说，给人物一件做不完的小事，写到他停手为止。”
${TEXT_ONLY}
机械统计（stats）、节选（excerpt）和原文附录（appendix）三节由系统生成，不要输出。

回复的样子（内容是编的，只看写法，不要搬用；这里只列了三节）：
${JSON.stringify(EXAMPLE)}`;

export const REJECTED_STYLE =
  "注意：上一次的回复没法用：它不是一个完整的 JSON 对象，或者没有一节写在规定的键下面。重新输出整个对象，引用原文用「」，文字里不出现英文双引号。";

export interface StylePromptInput {
  statistics: string;
  samples: readonly StyleSample[];
  /** Lines about the tone, from the canon of the novel. */
  tone: readonly string[];
}

/**
 * An empty tone list is replaced by a line that says so, which keeps the heading from standing
 * over nothing.
 */
export function buildDeconStyleUserPrompt({ statistics, tone, samples }: StylePromptInput): string {
  return [
    "【机械统计（代码预计算——客观数字直接采信）】",
    statistics,
    "",
    "【基调参考（来自设定整理）】",
    ...(tone.length > 0 ? tone : ["（无基调条目——照常分析，仅参考抽样段）"]),
    "",
    "【原文抽样段（覆盖弧首/弧中/弧尾与高潮段——风格证据的来源）】",
    ...samples.map(({ label, text }) => `〔${label}〕${text}`),
  ].join("\n");
}

/**
 * The text is used twice: in the question, and unchanged as the `stats` section of the card. The
 * ratio runs from 0 to 1, so 0.425 becomes "42.5%".
 */
export function renderDeconStyleStats({
  sentenceChars,
  paragraphChars,
  dialogueLineRatio,
}: DeconStatsPayload["styleStats"]): string {
  return [
    lengthLine("句子长度", sentenceChars),
    lengthLine("段落长度", paragraphChars),
    `- 对话行占比：${(dialogueLineRatio * 100).toFixed(1)}%`,
  ].join("\n");
}

const lengthLine = (name: string, { avg, min, max, sigma, count }: DeconDistribution): string =>
  `- ${name}：均值 ${avg.toFixed(1)} 字（最短 ${min} / 最长 ${max}，离散度 ${sigma.toFixed(1)}，样本数 ${count}）`;
