import { type AcceptSkipReason, type ChapterAcceptance, describeAcceptSkip } from "@tessary/shared-contracts";
import { clearSuspensionStreak, markWaitingChapterInBatch } from "../batch-writing/suspension";
import type { ChapterCall, ReplySection } from "./chapter-call";
import type { Escalation } from "./escalation";
import { isEscalated } from "./escalation-lines";
import { TEXT_IS_IN_RUN } from "./land-chapter";

interface WhatBecame {
  /** The chapter that was made for the text just now. */
  created?: ChapterAcceptance;
  /** The chapter was skipped or given up. */
  isDisposedOf?: true;
}

/** Offers the written chapter to the author, or says why there is nothing to offer. */
export async function candidateSection(
  call: ChapterCall,
  escalation: Escalation,
  { created, isDisposedOf }: WhatBecame,
): Promise<ReplySection> {
  const { summary, route } = escalation;
  // Any other run may still hold the acceptance of an earlier text.
  const accepted = summary.status === "completed" ? summary.chapter_accept : undefined;
  const candidate = accepted ?? created;
  if (candidate && !isDisposedOf) return offer(call, escalation, candidate, candidate === created);

  if (isEscalated(escalation)) {
    if (summary.chapter_accept) return { lines: [] };
    const line =
      route.action === "revise"
        ? "全自动改稿重跑后仍 escalate 且无候选——请你裁决。"
        : `灰区裁决：但无章节候选（${skipText(call)}）——无法裁决落盘。`;
    return { lines: [line] };
  }
  const isAccepted = summary.routeDecision?.decision === "accept_as_truth";
  return { lines: isAccepted ? [`warning: accept 未持久化——${skipText(call)}。`] : [] };
}

async function offer(
  call: ChapterCall,
  escalation: Escalation,
  { chapterId, runId, candidate, storyDecisions }: ChapterAcceptance,
  isCreated: boolean,
): Promise<ReplySection> {
  const { context, episodeId, mode } = call;
  clearSuspensionStreak(context.sessionId, episodeId);
  await markWaitingChapterInBatch(context, chapterId);
  const how = mode === "auto" ? "auto 档正文已随文件直落" : "骨架章——正文随候选在工作台审阅落盘";
  const createdLine = `已自动建章 chapters/${chapterId}.md 并经磁盘派生登记（章未注册救场）：${how}。`;
  const data = { chapterId, runId, candidate, ...(storyDecisions?.length && { storyDecisions }) };
  return {
    lines: [...(isCreated ? [createdLine] : []), `已生成章节候选（chapter ${chapterId}）${nextStep(call, escalation)}`],
    metadata: { type: "field_patch", field: "chapter_candidate", action: "set", data },
  };
}

function nextStep({ mode }: ChapterCall, escalation: Escalation): string {
  // The page takes no proposals in that mode.
  if (mode === "readonly") return `——只读模式不写章节文件，${TEXT_IS_IN_RUN}。`;
  const { action } = escalation.route;
  if (action === "accept") return "——全自动采信裁决器「接受为真相」建议，等待落盘。";
  if (action === "revise") return "——全自动改稿重跑后的候选，等待落盘。";
  return isEscalated(escalation)
    ? "——灰区裁决：工作台 PatchReview accept=接受为真相 / reject=改稿（reject 后告诉我怎么改，我重跑）。"
    : "，等待你在工作台审阅后落盘。";
}

function skipText({ mode, acceptance }: ChapterCall): string {
  const reason: AcceptSkipReason = acceptance.skipped.reason ?? "no-chapter";
  return mode === "readonly" && reason === "no-chapter"
    ? `只读模式不写章节文件，${TEXT_IS_IN_RUN}`
    : describeAcceptSkip(reason);
}
