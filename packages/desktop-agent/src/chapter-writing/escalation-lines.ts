/*
 * Words the outcome of a chapter run that was escalated or did not converge, as lines for the
 * leader and as findings for the page. escalationSection joins the blocks in a fixed order: what
 * was decided automatically, the open question about the text, the one about the plan, then the
 * notes on a run that failed to converge. Each block reads the same Escalation and yields no lines
 * when it does not apply. The abandon step does more than word things: it calls the batch code,
 * which makes the whole section asynchronous.
 */
import type { Adjudication } from "@tessary/shared-contracts";
import { planFindingRows } from "@tessary/shared-contracts";
import { abandonChapterForHardStop } from "../batch-writing/suspension";
import { type ChapterCall, chapterIdOf } from "./chapter-call";
import { type Decision, type Escalation, HOPELESS_STREAK } from "./escalation";

/** What was done by itself, and all that the author has to decide. */
export async function escalationSection(call: ChapterCall, escalation: Escalation): Promise<string[]> {
  return [
    ...afterBlank(trustLine(escalation)),
    ...textSection(escalation),
    ...planSection(escalation),
    ...afterBlank(
      escalation.plan.isConservative &&
        "【规划环未收敛·保守采信】brief-reviewer 两轮重编仍未收敛——按真全自动档（强难停点关）采信当前任务卡续跑写稿；作者过目后可决定重跑。",
    ),
    ...(escalation.isAbandoned ? await abandon(call, escalation) : []),
    ...afterBlank(conservativeLine(escalation)),
    ...afterBlank(hardStopLine(call, escalation)),
  ];
}

/**
 * A run that never got as far as a route decision counts as not escalated.
 */
export function isEscalated({ summary }: Escalation): boolean {
  return summary.routeDecision?.decision === "escalate_user";
}

/**
 * A run can also be paused without this flag; such a pause gets neither the hints on how to resume
 * nor a card of findings.
 */
function isAtEscalatePause({ summary }: Escalation): boolean {
  return summary.status === "paused" && summary.escalatePause === true;
}

/**
 * Made for `condition && text`: false, undefined and an empty string give no lines, so no stray
 * blank line is left behind.
 */
export function afterBlank(line: string | false | undefined): string[] {
  return line ? ["", line] : [];
}

/**
 * The first match wins and the plan comes before the text, so at most one line is told.
 * Conservative acceptances are passed over because they have notes of their own.
 */
function trustLine({ summary, plan, route }: Escalation): string | undefined {
  const outcome = summary.routeDecision?.decision ?? "?";
  // An empty reason is replaced as well, which `??` would let through.
  const reasonOf = ({ adjudication }: Decision) => adjudication?.recommendationReason || "无理由";
  if (plan.action === "accept" && !plan.isConservative) {
    return `【全自动采信】规划灰区裁决器初审建议「接受当前任务卡」——已按放手档（hands_off + 信裁决器初审）采信续跑写稿（${reasonOf(plan)}）。`;
  }
  if (plan.action === "revise") {
    return `【全自动采信】规划灰区裁决器初审建议「改任务卡」——已按放手档触发规划环重编重跑（反馈：${plan.adjudication?.analysis}），重跑结果 route=${outcome}。`;
  }
  if (route.action === "accept" && !route.isConservative) {
    return `【全自动采信】灰区裁决器初审建议「接受为真相」——已按放手档（hands_off + 信裁决器初审）采信（${reasonOf(route)}）。`;
  }
  if (route.action === "revise") {
    return `【全自动采信】灰区裁决器初审建议「改稿」——已按放手档触发改稿重跑（反馈：${route.adjudication?.analysis}），重跑结果 route=${outcome}。`;
  }
  return undefined;
}

/**
 * The keys are the values of `recommendation`. Both tables must keep the same keys, since
 * adjudicationBlock takes either.
 */
const TEXT_LEANINGS = { accept: "接受为真相", revise: "改稿" };
const PLAN_LEANINGS = { accept: "接受当前任务卡", revise: "改任务卡" };

function adjudicationBlock(heading: string, adjudication: Adjudication, leanings: typeof TEXT_LEANINGS): string[] {
  const { analysis, recommendation, recommendationReason, options } = adjudication;
  return [
    heading,
    `分析：${analysis}`,
    `倾向：${leanings[recommendation]} —— ${recommendationReason || "（无理由）"}`,
    "选项（供你裁决）：",
    ...options.map(({ label, reason }) => `  · ${label}：${reason}`),
  ];
}

function textSection(escalation: Escalation): string[] {
  const { summary, route } = escalation;
  // An accepted text leaves nothing to decide. A revised one stays in, because its second run may
  // have been escalated again.
  if (!isEscalated(escalation) || route.action === "accept") return [];
  const { escalateFindings = [] } = summary;
  // An escalation without findings still gets a line, so that the author sees why he is asked. An
  // empty location drops its brackets too.
  const findings =
    escalateFindings.length > 0
      ? [
          "灰区 findings（Reader-Audit 抓出，带正文原句）：",
          ...escalateFindings.map(
            ({ severity, quote, location, explanation }) =>
              `  · [${severity}] "${quote}"${location && `（${location}）`}—— ${explanation}`,
          ),
        ]
      : [
          "灰区上发：Reader-Audit route 判 escalate（难断灰区），但未抓出具体 findings（可能解析失败/全 info 被过滤）——见裁决器初审。",
        ];
  // The hint is for a pause on which nothing has been done yet; after an automatic action the
  // advice to call again is not given.
  const pauseHint =
    isAtEscalatePause(escalation) &&
    !route.action &&
    "本章链段已暂停待裁决（快照已保存）：裁决「接受为真相」→ 直接重调 write_chapter 即续跑收尾并生成章节候选；裁决「改稿」→ 在工作台改稿重跑（redo）或告知我修改意见。";
  return ["", ...findings, "", ...textOpinion(escalation), ...afterBlank(pauseHint)];
}

function textOpinion({ leeway, route }: Escalation): string[] {
  const { adjudication, action } = route;
  // Comes before the other cases: with a block finding the opinion is shown for reference and the
  // decision stays with the author, however much trust is set.
  if (leeway.hasBlockFinding) {
    const heading = "【灰区裁决器初审（参考——BLOCK 硬违规不豁免自动采信）】";
    return [
      ...(adjudication ? adjudicationBlock(heading, adjudication, TEXT_LEANINGS) : []),
      "【硬违规不豁免】BLOCK 级 escalate findings 到达——任何档位（含放手档+信裁决器）均未自动采信，请你裁决。",
    ];
  }
  // Must precede the next test: the adjudication held here is the one that prompted the revision,
  // and trustLine has already quoted it as feedback.
  if (action === "revise") {
    return ["【放手采信】改稿重跑后仍 escalate——未再次自动采信（防死循环），请你裁决。"];
  }
  if (adjudication) return adjudicationBlock("【灰区裁决器初审】", adjudication, TEXT_LEANINGS);
  return [
    leeway.isTrusting
      ? "【放手采信失败】灰区裁决器初审无有效建议（parse 失败/超时）——未自动采信，请你裁决。"
      : "【灰区上发】裁决器初审暂不可用（parse 失败/超时）——未自动采信，请你裁决。",
  ];
}

function planSection(escalation: Escalation): string[] {
  const { summary, leeway, plan } = escalation;
  // Depends on the plan's own escalation, not on the route, since a run can stop at the plan
  // before there is any text to route.
  if (!summary.planEscalate || plan.action === "accept") return [];
  const { findings } = summary.planEscalate;
  const lines =
    findings.length > 0
      ? [
          "规划审核灰区（brief-reviewer 对任务卡判 escalate，带对照与重编方向）：",
          ...findings.map(
            ({ severity, dimension, note, grounding }) =>
              `  · [${severity}] ${dimension} — ${note}${grounding && `（对照：${grounding}）`}`,
          ),
        ]
      : [
          "规划审核灰区：brief-reviewer 判任务卡 escalate（难断灰区），但未抓出具体 findings（载荷空/解析降级）——见裁决器初审。",
        ];
  // One hard finding is enough. The line is added just for an author who trusts the adjudicator,
  // as he might expect the plan to have passed.
  const isHard = findings.some(({ severity }) => severity === "hard");
  return [
    "",
    ...lines,
    "",
    ...planOpinion(escalation),
    ...afterBlank(
      isHard &&
        leeway.isTrusting &&
        "【硬维度不豁免】plan findings 含 hard 级（红线一致/可写性/信息差指令自相矛盾家族）——任何档位均未自动采信，请你裁决。",
    ),
    ...afterBlank(
      isAtEscalatePause(escalation) &&
        !plan.action &&
        "本章链段已暂停待裁决（规划环，快照已保存）：裁决「接受任务卡」→ 直接重调 write_chapter 即续跑写稿；裁决「改任务卡」→ 告知我修改意见（将回规划环重编任务卡）。",
    ),
  ];
}

function planOpinion({ leeway, plan: { adjudication } }: Escalation): string[] {
  if (adjudication) return adjudicationBlock("【规划灰区裁决器初审】", adjudication, PLAN_LEANINGS);
  return [
    leeway.isTrusting
      ? "【放手采信失败】规划灰区裁决器初审无有效建议（parse 失败/超时）——未自动采信，请你裁决。"
      : "【规划灰区上发】裁决器初审暂不可用（parse 失败/超时）——未自动采信，请你裁决。",
  ];
}

function abandon(call: ChapterCall, { summary, leeway }: Escalation): Promise<string[]> {
  const { context: ctx, episodeId } = call;
  const { suspensionStreak } = leeway;
  // Conditions that fail leave a non-string behind, which the filter drops. With both signals the
  // reasons are joined by "；"; with neither, the general text below stands in.
  const reasons = [
    summary.lintUnresolved && "自审环迭代上限耗尽且去味门禁未过（AI 味未清）",
    suspensionStreak >= HOPELESS_STREAK && `同章连续出发核查挂起 ${suspensionStreak} 次（任务卡与资料反复矛盾）`,
  ].filter((reason) => typeof reason === "string");
  // Without an acceptance the id is looked up by the episode, and there may be none yet.
  return abandonChapterForHardStop({
    ctx,
    chapterId: summary.chapter_accept?.chapterId ?? chapterIdOf(call),
    episodeId,
    reason: reasons.join("；") || "自审环收敛失败（强难信号）",
  });
}

function conservativeLine({ route, leeway }: Escalation): string | undefined {
  if (!route.isConservative) return undefined;
  const cause = leeway.isRevisionCapExhausted ? "自审环达迭代上限（去味门禁已过）" : "灰区裁决器初审不可用";
  return `【环未收敛·保守采信】${cause}——按真全自动档（强难停点关）采信终稿续跑落盘；章状态已标「环未收敛」，作者过目后可决定重跑。`;
}

function hardStopLine({ mode }: ChapterCall, escalation: Escalation): string | undefined {
  const { leeway, route } = escalation;
  const { isHardStop, goesOnAlone, isRevisionCapExhausted, suspensionStreak } = leeway;
  // Told only while the question is open: in auto mode, with the text escalated, no action taken
  // and the run not going on alone. In the last case conservativeLine has its say if the text was
  // taken conservatively.
  if (!isHardStop || goesOnAlone || mode !== "auto" || !isEscalated(escalation) || route.action) return undefined;
  // Laps used up and no streak print one signal in the brackets; with a streak that has reached
  // HOPELESS_STREAK the two are joined by " + ".
  const signals = [
    isRevisionCapExhausted && "自审环迭代上限耗尽",
    suspensionStreak >= HOPELESS_STREAK && `同章连续挂起 ${suspensionStreak} 次`,
  ].filter((signal) => typeof signal === "string");
  return `【强难停点】收敛失败信号到达（${signals.join(" + ")}）——按强难停点设置（缺省）未自动采信，请你裁决。`;
}

/** For the page's card of findings. */
export function escalationFindings({ chapterId }: ChapterCall, escalation: Escalation): object | undefined {
  const { summary, plan, route } = escalation;
  if (summary.status === "paused" && !isAtEscalatePause(escalation)) return undefined;
  // Without an id the spread adds no key, so the page never gets an undefined chapterId.
  const chapter = chapterId && { chapterId };
  // The text's findings go first; the plan's are shown only if the text has no open question.
  if (isEscalated(escalation) && route.action !== "accept") {
    const { routeDecision, escalateFindings: items = [] } = summary;
    return { source: "reader-audit", route: routeDecision?.decision, ...chapter, items };
  }
  if (!summary.planEscalate || plan.action === "accept") return undefined;
  // The rows take the shape of text findings: a hard finding on 可写性 with an empty grounding
  // becomes severity "block", with the dimension as location and the note as both quote and
  // explanation.
  return {
    source: "plan-review",
    route: "escalate",
    ...chapter,
    items: planFindingRows(summary.planEscalate.findings),
  };
}
