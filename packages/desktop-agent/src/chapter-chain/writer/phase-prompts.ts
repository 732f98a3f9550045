/*
 * Holds the Chinese prompts for the writer's three steps: research, writing and the cast list,
 * with their retries. Each step ends in JSON followed by a marker line, and a retry asks for the
 * whole JSON again. Two further prompts replace the research when an earlier brief is used again.
 * The functions only build text; the replies are parsed elsewhere, so field names here have to
 * agree with the schemas there.
 */
import {
  CAST_DECLARATION_STOP_MARKER,
  type ResearchBrief,
  type ResearchBriefDeviation,
  type VerificationGap,
} from "@tessary/shared-contracts";

/** Ends the research, and each search for what was missing. */
export const PHASE1_STOP_MARKER = "<RESEARCH_BRIEF_READY>";
/** Ends the writing. */
export const PHASE2_STOP_MARKER = "<DRAFT_READY>";

/**
 * The warning about stopping is meant literally: applyEscalateBelt escalates on a contradiction,
 * or on a deviation not among the approved ones.
 */
export function buildPhase1Prompt(approvedDeviations: readonly ResearchBriefDeviation[] = []): string {
  return `【第一步·动笔前自查】
这一章还没有动笔。先把写它要用到的事查清楚，这一步不写正文。

系统提示里的查询工具都可以用：人物的设定和关系，前面几章原文怎么写的，各章和各卷的小结，本章的场，大纲，伏笔账，某人此刻知道什么，条目的全文，谁在哪几章出现过，很久没露面的人也在内。查什么、查几次由你定，没有必查的清单，也没有先后。写这一章时不用猜，就算查够了。

查完交一份调查简报，只交一个 JSON 对象，可以加代码围栏：
{"plan":"从灰堆写起，先让贺四认出笔迹，再让他对上撕口，停在他折起信纸。","entries":[{"ref":"柳三娘","kind":"asset","key_facts":[{"fact":"写字用左手，竖笔往右斜","source":"设定卡“柳三娘”的习惯一项"}]},{"ref":"第012章","kind":"chapter","key_facts":[{"fact":"上一章停在渡口，船还没有靠岸","source":"第012章最后两段"}]}],"issues":[{"desc":"半封信在第009章淋过雨，字迹不会太清楚","severity":"warn"}],"execution_plan":[{"scene_ref":"s-13-1","beat_coverage":"贺四认出笔迹","notes":"写他的手，不写他怎么想"}],"deviations":[]}
- plan：打算怎么写这一章，一两句。
- entries：查过的每一样。ref 是名字或编号；kind 是 asset（人物、地方、物件、规矩）、chapter、scene、promise、summary 五选一。key_facts 至少一条，只记写这一章用得上的事。source 必填，说清在哪里查到的；说不出来处的事不写。
- issues：查出来的问题。info 记一笔，哪里都查不到的事也记在这里，写明打算怎么定；warn 写的时候留意；contradiction 是任务卡和查到的材料对不上，怎么写都有一边错，这一章会停下来等作者决定。没有就交 []。
- execution_plan：一场一条。scene_ref 照抄场的编号，beat_coverage 说这一场落实哪几件事，notes 说要留神什么，没有就不写。不抄大纲。
- deviations：打算不照计划写的地方，每条写全 scene_ref、plan_says（计划怎么说）、brief_says（打算怎么写）、reason（为什么）。有一条就要停下来问作者，照计划写得通的就照计划写，交 []。
例子里的人和事与这本书无关。文字里要引用，用“”，不用英文双引号。
${approvedBlock(approvedDeviations)}${endWith(PHASE1_STOP_MARKER)}`;
}

function approvedBlock(deviations: readonly ResearchBriefDeviation[]): string {
  // With nothing approved the prompt runs straight on to its closing line. Otherwise the block
  // brings its own line breaks, before and after.
  if (deviations.length === 0) return "";
  const lines = deviations.map(
    ({ scene_ref, plan_says, brief_says, reason }) =>
      `- 场 ${scene_ref}：计划是“${plan_says}”，批准的写法是“${brief_says}”（${reason}）`,
  );
  return `
【已批准的偏离（作者已决断）】
${lines.join("\n")}
这几处照批准的写法写，不再申报。清单以外的偏离，发现了照样要报。

`;
}

/**
 * The error is the message of the failed parse, so the model learns which field was wrong.
 */
export function briefRetryPrompt(error: string): string {
  return `上一份调查简报读不出来（错误：${error}）。
对照第一步检查字段名和格式，尤其是每条 key_facts 都要有不空的 source。把整份简报的 JSON 重新交一遍。
${endWith(PHASE1_STOP_MARKER)}`;
}

/**
 * Asks for the whole brief, not just the additions, because the caller replaces the old brief with
 * the reply and merges nothing. What the model drops here is lost.
 */
export function gapFollowUpPrompt(gaps: readonly VerificationGap[]): string {
  return `【出发核查缺漏——补查】
另一个人拿任务卡独立核对了这份简报，发现还缺：
${gaps.map(({ desc, source_hint }) => `- ${desc}（线索：${source_hint}）`).join("\n")}

用查询工具把它们查清楚。线索只是线索，以查到的为准。然后把整份简报的 JSON 重新交一遍：原有的留着，补上新查到的条目和事实。仍然不写正文。
${endWith(PHASE1_STOP_MARKER)}`;
}

/** Opens the conversation in place of the research when an earlier one still holds. */
export function reusedBriefPrompt(brief: ResearchBrief): string {
  // This message is the whole conversation so far, so the brief has to be written out in it.
  return `【上轮调查简报（复用）】任务卡和上次一样，上次的调查和动笔许可仍然有效，接着写正文就好。
${JSON.stringify(brief)}`;
}

/** The same for research that nobody has checked yet. */
export function uncheckedBriefPrompt(brief: ResearchBrief): string {
  // Must not say that writing is allowed: the check comes first, and may continue this
  // conversation with a search for gaps.
  return `【上轮调查简报（复用）】任务卡和上次一样，沿用上次的调查。上次的核查没有做完，动笔之前会再核查一遍。
${JSON.stringify(brief)}`;
}

/**
 * After retries and follow-ups a conversation can hold several briefs; the one repeated here is
 * the one to write from.
 */
export function phase2Prompt(brief: ResearchBrief): string {
  return `【第二步·动笔】
调查到此为止，简报已经存档。现在写整章正文：任务卡的目标都落到场面里，各场照简报的 execution_plan 写，申报过的偏离照申报的写。改稿指令后面附着【上一稿】的，就在上一稿上改，指令没提到的地方逐字照抄。
正文怎么写、怎么交，照任务卡末尾的交稿格式：一个 JSON 对象，有 title、text、wordCount，知道章节编号才加 chapterId。
正文之后还会请你报一份人物表：谁在场，谁被提到，这一章讲了什么。现在先把正文写好。

【你的调查简报（存档回执）】
${JSON.stringify(brief)}

${endWith(PHASE2_STOP_MARKER)}`;
}

export function draftRetryPrompt(error: string): string {
  // The doubled backslash makes the model read the two characters of an escaped line break, which
  // is what a JSON string needs.
  return `上一次交的正文读不成有效的 JSON（错误：${error}）。
只交任务卡要的那个 JSON 对象，不加说明，不加代码围栏。text 里的对白用“”，换行写 \\n。
${endWith(PHASE2_STOP_MARKER)}`;
}

/**
 * The example shows both ways to tie a new name to a known one: card for those present, belongsTo
 * for those only mentioned.
 */
export function castDeclarationPrompt(): string {
  return `【第三步·顺手报本章人物表】
这一章写完了。最后报一份人物表，作者靠它知道谁在哪一章露过面。照你写的报，不是考核。
{"synopsis":"贺四在渡口对上了信纸的撕口，才知道柳三娘骗了他；他没有说破，跟着她上了船。","present":[{"name":"贺四"},{"name":"三娘","card":"柳三娘"}],"mentioned":[{"name":"老秦"},{"name":"东家","belongsTo":"秦守业"}]}
- synopsis：讲给刚读完这一章的人听，一两句话说清发生了什么，不能空着。
- present：亲自到场的人物和要紧的东西。name 写正文里的叫法，小名、外号都行；用的是新名字或外号，就加 card，写它是哪张卡，名字或编号都可以。name 就是卡名的，不用加。
- mentioned：只被说到、没有到场的。新名字加 belongsTo，写它指的是谁；本来就认得的不用加。
没有人就交 []。只交这个 JSON 对象，可以加代码围栏。例子里的人和事与这本书无关。
${endWith(CAST_DECLARATION_STOP_MARKER)}`;
}

export function castDeclarationRetryPrompt(error: string): string {
  return `上一份人物表读不出来（错误：${error}）。
对照第三步检查，尤其是 synopsis 不能空着。把整份人物表的 JSON 重新交一遍。
${endWith(CAST_DECLARATION_STOP_MARKER)}`;
}

/**
 * The JSON comes first and the marker on its own line, so that the marker never falls inside the
 * object.
 */
function endWith(marker: string): string {
  return `JSON 写完，另起一行写 ${marker}`;
}
