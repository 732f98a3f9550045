/*
 * Composes the system prompt that asks a model for craft findings on one dimension of a chapter or
 * an arc. A request is first checked against the table of granularities; the prompt is then the
 * stance, the questionnaire and the output contract, in that order. The two contracts are built
 * once, when the module loads, by a shared template that differs only in the unit's name, the rule
 * on what may be cited, and a worked example. That works although the template function stands at
 * the end, because function declarations are hoisted.
 */
import { DECON_P4_GRANULARITY, type DeconFindings, type DeconP4Granularity } from "@tessary/shared-contracts";
import { TEXT_ONLY } from "../../../models/model-gateway/text-only";
import { buildArcQuestionnaire } from "./arc-questions";
import { buildChapterQuestionnaire } from "./chapter-questions";

/** Opens the prompts of the reports too, so it says nothing about the form of a reply. */
export const DECON_P4_STANCE_PROMPT = `你是小说拆解里手艺层的分析员。你站在作者那一边倒着推：眼前这份材料里，作者做对了什么，为什么管用。你不续写，不改写，也不给作品打分。
每条结论都守住下面的立场：
- 默认学长处。只找作者做对的地方，不挑毛病。同一个题目写坏了是什么样，要有使用者另外给的材料才能比；这本书里没有失败的样本，也不要自己编一个来比。
- 书里的人物对照组（一个人处处衬着另一个人）是作者有意的安排，只给结论作旁证，不当失败的样本用。
- 每条结论都要有回响证据，就是原文里跟它呼应的地方：伏笔回收的那一处，对照的另一半，又一次出现的安排。每条证据都是一个段落范围加一句引文。单薄的一条证据撑不起大结论，要么再找几处呼应，要么不写这条结论。
- 结论用受控词表里的词形，不自造新词。词表附在问题单后面；没有附词表，就沿用输入里标注的词。
${TEXT_ONLY}`;

/**
 * A chapter's input marks its paragraphs, so any marked paragraph can be cited. Labels such as
 * P12–P14 count both ends while paraRange leaves out its end, hence the plus one: 12 to 14 becomes
 * start 12, end 15.
 */
export const DECON_P4_CHAPTER_OUTPUT_CONTRACT = outputContract({
  unit: "本章",
  citable: `- 只能引输入正文里真正出现的段落，也就是【P…】标出的那些；引最后一段时，end 照样是它的号加一。
- 事实和标签里写的「段落 P12–P14」两头都算在内，引它要写成 {"start":12,"end":15}。`,
  example: {
    findings: [
      {
        insight: "用信息前置钩吊住整章：读者先看见锅底的裂缝，掌勺的人最后才看见",
        elaboration:
          "开头一笔带过裂缝，后面每次添水都只写水位，不写原因。读者替他着急，他自己只当火大。等客人进了门锅才漏，攒了一章的急正好落在最丢脸的时候。",
        evidence: [
          { paraRange: { start: 12, end: 13 }, quote: "锅底那道缝又长了一指" },
          { paraRange: { start: 31, end: 33 }, quote: "他又添了一瓢，水还是浅" },
        ],
        craftHint: { termHint: "倒计时道具", tags: ["悬念", "日常场景"] },
      },
      {
        insight: "情绪拍以下行收尾，把回报记在账上",
        elaboration: "客人没有发火，只把筷子摆齐就走了。该来的责备没有来，读者会等到他下次进门。",
        evidence: [{ paraRange: { start: 47, end: 48 }, quote: "他把筷子摆齐，起身走了" }],
        craftHint: null,
      },
    ],
    synthesis: "本章的期待全压在一口锅上，读者比主角早知道三十段。章末不给回报，把账留给下一次见面。",
  },
});

/**
 * An arc's input has original text only in marked quotations, so summaries and statistics are
 * ruled out as evidence. Each piece of evidence stays within one mark, which is why the example
 * gives two distant places as two entries.
 */
export const DECON_P4_ARC_OUTPUT_CONTRACT = outputContract({
  unit: "本弧",
  citable: `- 只能引输入里带段落标记的原文，也就是各章概要下面「」里、后面跟着 @P 标记的引文。标记两头都算在内：@P12–P12 写成 {"start":12,"end":13}，@P12–P14 写成 {"start":12,"end":15}。一条证据只落在一处标记之内，两处引文就写成两条证据。
- 章概要、统计数字、出场表和信息差标注都不是原文，不能当证据。落不到原文位置上的结论，不写。`,
  example: {
    findings: [
      {
        insight: "用道具反复出现埋下铜秤，收在开仓那一天，走的是工具解决",
        elaboration:
          "铜秤头一次露面是孩子的玩具，第二次压在账本上，两回都没有人多看。开仓那天官秤被人动了手脚，只剩它是准的。读者早就见过它，所以不觉得是凑巧。",
        evidence: [
          { paraRange: { start: 212, end: 213 }, quote: "孩子把铜秤拖在地上当船" },
          { paraRange: { start: 1840, end: 1843 }, quote: "满仓的人都去看那杆旧铜秤" },
        ],
        craftHint: { termHint: "先当玩具后当钥匙", tags: ["伏笔", "道具"] },
      },
      {
        insight: "对照组落在选择上：兄弟俩挨同一场饿，一个开仓，一个锁门",
        elaboration: "两人先后站到同一扇仓门前，作者只换了手上的动作。不用谁来评说，读者自己就分出了高下。",
        evidence: [
          { paraRange: { start: 1502, end: 1503 }, quote: "他把钥匙又往里拧了一圈" },
          { paraRange: { start: 1838, end: 1839 }, quote: "门闩是他自己抽下来的" },
        ],
        craftHint: null,
      },
    ],
    synthesis: "本弧把一件玩具养成了翻盘的工具，中间隔了九章。仓门前的两次选择互相照着，替结局省掉了解释。",
  },
});

/** Asks for the findings of one dimension in one chapter or arc. */
export function buildDeconP4SystemPrompt({
  dimensionId,
  granularity,
}: {
  dimensionId: string;
  granularity: DeconP4Granularity;
}): string {
  // Comes before the table lookup, which has no entry for style either, so that the error names
  // the pipeline that does handle it.
  if (dimensionId === "style") throw new Error("decon p4: 维度 style 走风格管线（p4:style），没有手艺问题单");
  // An id that the table lacks gives undefined and is refused like a missing granularity: fubi has
  // only arc, so fubi with chapter throws.
  if (!DECON_P4_GRANULARITY[dimensionId]?.includes(granularity)) {
    throw new Error(`decon p4: 维度 ${dimensionId} 没有 ${granularity} 粒度面（对照 DECON_P4_GRANULARITY）`);
  }
  // Chosen as a pair, so that a chapter's questions cannot meet an arc's rules for citing.
  const [questionnaire, contract] =
    granularity === "chapter"
      ? [buildChapterQuestionnaire(dimensionId), DECON_P4_CHAPTER_OUTPUT_CONTRACT]
      : [buildArcQuestionnaire(dimensionId), DECON_P4_ARC_OUTPUT_CONTRACT];
  // The contract goes last, which leaves its example as the final line of the whole prompt.
  return [DECON_P4_STANCE_PROMPT, questionnaire, contract].join("\n\n");
}

/** Up to five prompts answer for one arc, and more than 40 findings together fail it after they are paid for: hence eight. */
function outputContract({ unit, citable, example }: { unit: string; citable: string; example: DeconFindings }): string {
  // The example is serialized without indentation, so it obeys the one-line rule that it
  // illustrates and can be parsed back from the last line. The doubled backslash in the template
  // reaches the model as a single one before the quotation mark.
  return `只回复一个 JSON 对象，全部写在一行里，不缩进；前后不带别的字，也不加代码围栏。它有两项：
- findings：结论的列表，一般三到六条，最多八条。问题单不用逐条交答案，只留最站得住、最值得学的，要紧的放前面；一条都立不住就给 []。每条结论有四项：
  - insight：一句话说出结论，用受控词表里的词形。
  - elaboration：两到四句，作者是怎么做的，为什么管用。
  - evidence：证据的列表。每条证据有 paraRange，写成 {"start":起始段落号,"end":结束段落号}，和 quote，从原文逐字抄下的一小段。
  - craftHint：{"category":手艺卡大类的英文代号,"termHint":像哪一种手法，一个短语,"tags":[短标签]}，前两项都可以不写；或者 null。
- synthesis：${unit}在这一维上的小结，两三句。
这几条决定一条结论留不留得下来：
- 段落范围含头不含尾：start 算在内，end 不算。只引第 12 段，写 {"start":12,"end":13}；从 12 写到 12 是空的，这条证据就作废。
${citable}
- quote 从这个范围里抄一处，十到四十个字，一字不差，连标点照抄；不改写，不加省略号，不把两处的话拼在一起。程序会回原文查找，找不到的作废。
- 每条结论至少带一条证据；指不出原文位置的结论会被扔掉。
- craftHint 只给值得做成手艺卡的结论，就是别的作者读完能直接学走的一招；其余都写 null。category 没有把握就不写：写成中文，或者写错代号，整个 craftHint 都作废。
- 自己的话里要用引号就写“”；原文里的英文直引号写成 \\"。文字中间不换行。
下面的例子只示范格式，里面的人和话不要带进答案：
${JSON.stringify(example)}`;
}
