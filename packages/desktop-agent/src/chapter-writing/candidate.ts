import { type AcceptSkipReason, type ChapterAcceptance, describeAcceptSkip } from "@tessary/shared-contracts";
import { clearSuspensionStreak, markWaitingChapterInBatch } from "../batch-writing/suspension";
import { keepWaitingChapter } from "../chapter-candidates/waiting-chapters";
import type { ChapterCall, ReplySection } from "./chapter-call";
import type { Escalation } from "./escalation";
import { isEscalated } from "./escalation-lines";
import { describeKeptDraft, TEXT_IS_IN_RUN } from "./land-chapter";
import type { MissingChapter } from "./missing-chapter";

interface WhatBecame extends MissingChapter {
  /** The chapter was skipped or given up. */
  isDisposedOf?: true;
}

/** Offers the written chapter to the author, or says why there is nothing to offer. */
export async function candidateSection(
  call: ChapterCall,
  escalation: Escalation,
  { created, failure, isDisposedOf }: WhatBecame,
): Promise<ReplySection> {
  const { summary, route } = escalation;
  // Any other run may still hold the acceptance of an earlier text.
  const accepted = summary.status === "completed" ? summary.chapter_accept : undefined;
  const candidate = accepted ?? created;
  if (candidate && !isDisposedOf) return offer(call, escalation, candidate, candidate === created);

  const skipText = failure
    ? `新章的文件没有写成（${failure}），${describeKeptDraft(call, summary)}`
    : describeSkip(call);
  if (isEscalated(escalation)) {
    if (summary.chapter_accept) return { lines: [] };
    const line =
      route.action === "revise"
        ? "全自动改稿重跑后仍 escalate 且无候选——请你裁决。"
        : `灰区裁决：但无章节候选（${skipText}）——无法裁决落盘。`;
    return { lines: [line] };
  }
  const isAccepted = summary.routeDecision?.decision === "accept_as_truth";
  return { lines: isAccepted ? [`warning: accept 未持久化——${skipText}。`] : [] };
}

async function offer(
  call: ChapterCall,
  escalation: Escalation,
  { chapterId, runId, candidate, storyDecisions }: ChapterAcceptance,
  isCreated: boolean,
): Promise<ReplySection> {
  const { context, episodeId, mode } = call;
  const { sessionId, projectPath } = context;
  clearSuspensionStreak(sessionId, episodeId);
  const data = { chapterId, episodeId, runId, candidate, ...(storyDecisions?.length && { storyDecisions }) };
  // The page takes no proposals in that mode: nothing waits.
  if (mode !== "readonly") {
    keepWaitingChapter(projectPath, {
      sessionId,
      createdAt: new Date().toISOString(),
      data: { ...data, candidate: { ...candidate } },
    });
    await markWaitingChapterInBatch(context, chapterId);
  }
  const how = mode === "auto" ? "auto 档正文已随文件直落" : "骨架章——正文随候选在工作台审阅落盘";
  const createdLine = `已自动建章 chapters/${chapterId}.md 并经磁盘派生登记（章未注册救场）：${how}。`;
  return {
    lines: [...(isCreated ? [createdLine] : []), `已生成章节候选（chapter ${chapterId}）${nextStep(call, escalation)}`],
    metadata: { type: "field_patch", field: "chapter_candidate", action: "set", data },
  };
}

function nextStep({ mode }: ChapterCall, escalation: Escalation): string {
  if (mode === "readonly") return `——只读模式不写章节文件，${TEXT_IS_IN_RUN}。`;
  const { action } = escalation.route;
  if (action === "accept") return "——全自动采信裁决器「接受为真相」建议，等待落盘。";
  if (action === "revise") return "——全自动改稿重跑后的候选，等待落盘。";
  return isEscalated(escalation)
    ? "——灰区裁决：工作台 PatchReview accept=接受为真相 / reject=改稿（reject 后告诉我怎么改，我重跑）。"
    : "，等待你在工作台审阅后落盘。";
}

function describeSkip({ mode, acceptance }: ChapterCall): string {
  const reason: AcceptSkipReason = acceptance.skipped.reason ?? "no-chapter";
  return mode === "readonly" && reason === "no-chapter"
    ? `只读模式不写章节文件，${TEXT_IS_IN_RUN}`
    : describeAcceptSkip(reason);
}
