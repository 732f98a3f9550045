/*
 * Words what the author is told when a run has paused at a stage, and builds the matching review
 * card. A plain checkpoint yields one line; a research suspension is also acted on, depending on
 * the mode, the streak of suspensions and the leeway measured earlier. That handling changes the
 * streak and the batch, so the section should be built once for each run.
 */
import type { ResearchSuspension } from "@tessary/shared-contracts";
import {
  abandonChapterForHardStop,
  bumpSuspensionStreak,
  formatResearchSuspensionDetail,
  markSuspendedChapterInBatch,
} from "../batch-writing/suspension";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { type ChapterCall, chapterIdOf } from "./chapter-call";
import { type Escalation, HOPELESS_STREAK } from "./escalation";

export interface PauseSection {
  lines: string[];
  /** The chapter was skipped or given up: nothing waits for the author. */
  isDisposedOf?: true;
}

/** Where the run waits for the author. An escalation has its own section. */
export async function pauseSection(call: ChapterCall, escalation: Escalation): Promise<PauseSection> {
  const { summary } = escalation;
  // An escalated or unpaused run gets no lines here and leaves the streak untouched.
  if (!isStagePause(summary)) return { lines: [] };
  const { researchSuspension } = summary;
  if (!researchSuspension) return { lines: [stageLine(summary)] };

  const cause =
    researchSuspension.kind === "research_contradiction" ? "发现任务卡与资料矛盾 / 写前偏离" : "多轮仍未通过";
  const handled = await handleSuspension(call, escalation, researchSuspension);
  const lines = [
    "",
    `【本章挂起——出发核查${cause}，本章尚未动笔】`,
    ...formatResearchSuspensionDetail(researchSuspension),
    ...handled.lines,
  ];
  // The order matters: the full lines replace the handled ones, while isDisposedOf is carried over
  // if it was set.
  return { ...handled, lines };
}

export function isStagePause({ status, escalatePause }: ChainRunSummary): boolean {
  return status === "paused" && !escalatePause;
}

async function handleSuspension(
  call: ChapterCall,
  { leeway }: Escalation,
  suspension: ResearchSuspension,
): Promise<PauseSection> {
  const { context, runtime, episodeId, mode } = call;
  const chapterId = chapterIdOf(call);
  // Outside "auto" the author decides on each suspension, so the streak is not counted here.
  if (mode !== "auto") {
    const marked = await markSuspendedChapterInBatch(context, chapterId, suspension, episodeId);
    return { lines: [DECISION_REQUEST, ...marked] };
  }

  const streak = bumpSuspensionStreak(context.sessionId, episodeId);
  // With the limit at 2, a streak of 1 skips the chapter and lets the batch go on; a streak of 2
  // falls through to the choice between giving up and stopping.
  if (streak < HOPELESS_STREAK) {
    // The chapter is to be written anew later, so no paused run may stay behind in this session to
    // be resumed.
    runtime.clearChainSnapshot(context.sessionId);
    const marked = await markSuspendedChapterInBatch(context, chapterId, suspension, episodeId);
    const skipped =
      "本章已按全自动档安全自决跳过（挂起章标记完成）：批量继续其他章；作者决断后重调 write_chapter 重写本章。";
    return { lines: [...marked, skipped], isDisposedOf: true };
  }
  // Giving up for good needs the author's setting for it as well as mode "auto"; otherwise the
  // chapter stops below and isDisposedOf stays unset.
  if (leeway.goesOnAlone) {
    const reason = `同章连续 ${streak} 次出发核查挂起（任务卡与资料反复矛盾）`;
    const lines = await abandonChapterForHardStop({ ctx: context, chapterId, episodeId, reason });
    return { lines, isDisposedOf: true };
  }
  const stopped = `本章已是第 ${streak} 次挂起（同章连续矛盾 ≥2——强难信号）：按强难停点设置（缺省）停下叫人，不再自动跳章。请作者决断（改任务卡 / 改设定 / 工作台 redo 重跑 / abort 放弃）。`;
  return { lines: ["", stopped] };
}

const DECISION_REQUEST =
  "请核实以上证据后呈给作者决断：① 改任务卡（怎么改）② 改设定（先修档案）③ 维持原案（写手重新调查，已亮牌的偏离按批准方案写）。决断后重调 write_chapter 重写本章：①②改了会自动重新调查——改了设定请同步更新任务卡（chapterBrief）摘要一并传入，否则重跑会沿用快照上的旧任务卡/设定上下文；③维持原案也会重新调查，但你未改任务卡即视为已亮牌偏离获批——同一偏离不会再触发挂起（新的偏离仍会照常上报）；工作台可改稿重跑（redo）/ 放弃（abort），不可直接续写。";

const STAGE_LABELS: Readonly<Record<string, string>> = { draft: "草稿", brief: "brief", verdict: "裁决" };

function stageLine({ pausedStage, reviewSummary }: ChainRunSummary): string {
  // An absent stage or one without a label still gets a line, with the general word "checkpoint".
  if (pausedStage !== "final") {
    const label = STAGE_LABELS[pausedStage ?? ""] ?? "checkpoint";
    return `链段在 ${label} checkpoint 暂停，等待你审阅：继续写（continue）/ 改稿重跑（redo）/ 放弃（abort）。`;
  }
  // An empty verdict is shown as "（无）"; without any review summary the verdict is left out and the
  // rounds read 0.
  const verdict = reviewSummary ? `，审读结论 ${reviewSummary.verdict || "（无）"}` : "";
  return `终稿 checkpoint：自审环已收敛（迭代 ${reviewSummary?.loopCount ?? 0} 轮${verdict}）。请终审正文：接受（accept，可在审阅卡直接手改正文——手改稿将先落盘再提取）/ 带意见打回（redo）/ 放弃（abort）。`;
}

/** For the page's review card; also says what the author may answer. */
export function reviewCard(call: ChapterCall, summary: ChainRunSummary): Record<string, unknown> {
  const chapterId = chapterIdOf(call);
  const { pausedStage: stage, draftContent, briefContent, researchSuspension, revisionGuard } = summary;
  const isFinal = stage === "final";
  // At the final stage the text can be accepted; at an earlier one the run can only continue. A
  // research suspension offers neither, since the chapter must be investigated again first.
  const onwards = isFinal ? "accept" : "continue";
  // Fields without a value are left out rather than set to undefined. An empty draft or brief
  // still counts as a value and stays on the card.
  return {
    type: "chapter_review",
    ...(stage && { stage }),
    ...(chapterId && { chapterId }),
    ...(draftContent !== undefined && { draftContent }),
    ...(briefContent !== undefined && { briefContent }),
    ...(researchSuspension && { researchSuspension }),
    ...(revisionGuard && { revisionGuard }),
    ...(isFinal && summary.reviewSummary && { reviewSummary: summary.reviewSummary }),
    ...(isFinal && summary.lintReport && { lintReport: summary.lintReport }),
    resumeOptions: researchSuspension ? ["redo", "abort"] : [onwards, "redo", "abort"],
  };
}
