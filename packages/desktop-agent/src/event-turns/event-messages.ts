/*
 * Builds the messages that wake the leader when a chapter run or background tasks are done. Each
 * has the same shape: what happened, what the leader is to do, and a list of facts. The renderers
 * write facts as conditional expressions, and eventMessage drops whatever comes out falsy, so a
 * missing value leaves no empty line behind.
 */
import { renderBgDigestLine } from "../background-tasks/digest-line";
import type { BgCompletedInfo, ChainCompletedPayload } from "../contracts/leader-event";

/** Tells the leader that a chapter run went on after the author's decision and is done. */
export function renderChainCompletedEventMessage(payload: ChainCompletedPayload): string {
  // The word count is compared with undefined, so a count of 0 is still reported, while 0 arc
  // beats and an empty error list are left out. With an id but no title, the line names the
  // chapter "（无标题）" and adds the id.
  const { chapterTitle, chapterId, wordCount, routeDecision, routeReason, reviewVerdict, arcBeatCount } = payload;
  return eventMessage(
    "[链完成事件 · 系统回注] 刚才暂停待审的写章链已续跑完成。本条是系统事件，不是作者发言。",
    "请用你自己的话向作者汇报本章结果——说清这章写了什么、审读结论、正文现在在哪（已落盘 / 待审核卡确认），然后 present_result 收尾。不要机械复述下面的数据，也不要对同一章再触发 write_chapter。",
    "完成事实：",
    [
      (chapterTitle || chapterId) && `章节标题：${chapterTitle || "（无标题）"}${chapterId ? `（${chapterId}）` : ""}`,
      wordCount !== undefined && `字数：${wordCount}`,
      routeDecision && `路由判定：${routeDecision}${routeReason ? `——${routeReason}` : ""}`,
      reviewVerdict && `审读结论：${reviewVerdict}`,
      whereTheTextIs(payload),
      settingPatches(payload),
      arcBeatCount && `弧节拍：本章声明 ${arcBeatCount} 条（世界/伏笔/弧/提及等衍生状态已随提取段落表）`,
      payload.derivationStale &&
        "⚠ 衍生状态待重提取：正文已落盘，但提取段中断——世界事件/伏笔/弧/摘要未更新，请对该章触发重提取（re-extract）修复",
      payload.loopUnconverged &&
        "⚠ 环未收敛：自审环达迭代上限但去味门禁已过——终稿按保守采信落盘，作者可过目后决定是否重跑",
      payload.errors?.length && `需注意：${payload.errors.join("；")}`,
    ],
  );
}

/**
 * The order decides: text already stored wins over a pending review, and a skip reason is told
 * only when neither holds. Without any of them there is no line.
 */
function whereTheTextIs({ chapterPersisted, acceptPendingReview, acceptSkipReason }: ChainCompletedPayload) {
  if (chapterPersisted) return "落盘状态：正文已落盘 chapters/";
  if (acceptPendingReview) return "落盘状态：章节候选待作者在审核卡确认（确认后才落盘）";
  return acceptSkipReason && `落盘状态：未产生章节候选（${acceptSkipReason}）`;
}

/**
 * A missing count and 0 both give no line. One landed field is enough for the whole count to be
 * told as landed: 3 patches with one landed field read as "3 条设定补丁已自动落盘".
 */
function settingPatches({ storySyncPatchCount: count, storySyncLandedFields: landed = [] }: ChainCompletedPayload) {
  if (!count) return undefined;
  const state = landed.length > 0 ? `已自动落盘（${landed.join("、")}）` : "待作者在审核卡确认";
  return `story-sync 反哺：${count} 条设定补丁${state}`;
}

/** Tells the leader that a child it had sent off is done. */
export function renderBgCompletedEventMessage({ taskId, role, digest, error }: BgCompletedInfo): string {
  // The id is put into the call that the leader is to make, so that it fetches the right result;
  // the digest here is only a summary.
  return eventMessage(
    "[后台任务完成事件 · 系统回注] 你此前派发的后台子代理已完成。本条是系统事件，不是作者发言。",
    `请先用 bg_task_result(taskId="${taskId}") 领取完整结果，然后用自己的话向作者简要汇报，最后 present_result 收尾。不要机械复述下面的数据，也不要重新派发同一任务。`,
    "完成事实：",
    [
      `子代理：${role}（taskId: ${taskId}）`,
      `派发摘要：${renderBgDigestLine(digest)}`,
      error && `结果状态：失败——${error}`,
    ],
  );
}

/**
 * Several finished tasks share one message. Each gets a single fact, so a failure is appended to
 * its task's line instead of standing on its own.
 */
export function renderBgCompletedAggregateEventMessage(infos: readonly BgCompletedInfo[]): string {
  const taskIds = infos.map(({ taskId }) => `"${taskId}"`).join("、");
  return eventMessage(
    "[后台任务完成事件 · 系统回注] 你派发的多个后台子代理已完成（多条结果合并为一条通知）。本条是系统事件，不是作者发言。",
    `请逐条用 bg_task_result(taskId=...) 领取结果（本批 taskId：${taskIds}）并合并向作者简要汇报（全量状态可先 bg_tasks_status 查看），最后 present_result 收尾。不要机械复述下面的数据。`,
    `完成事实（共 ${infos.length} 条合并）：`,
    infos.map(({ taskId, role, digest, error }) => {
      const failure = error ? `（失败——${error}）` : "";
      return `子代理：${role}（taskId: ${taskId}）：${renderBgDigestLine(digest)}${failure}`;
    }),
  );
}

/** Facts that do not apply are left out. */
function eventMessage(event: string, request: string, heading: string, facts: readonly unknown[]): string {
  // The empty string makes the blank line before the heading. It survives because only the facts
  // are filtered.
  return [event, request, "", heading, ...facts.filter(Boolean).map((fact) => `- ${fact}`)].join("\n");
}
