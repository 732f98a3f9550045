/*
 * Decides how the answer to a chapter call ends: with a candidate for the author, or with the
 * reason why there is none. candidateSection tries the cases in order and the first that fits
 * returns: a settled text, a text already in its file, an offer, and last the explanation. An
 * offer clears the episode's suspension streak and, outside readonly mode, is kept as a waiting
 * chapter and marked in the batch before the reply is built.
 */
import {
  type AcceptSkipReason,
  type ChapterAcceptance,
  describeAcceptSkip,
  errorMessage,
  type WaitingChapter,
} from "@tessary/shared-contracts";
import { clearSuspensionStreak, markWaitingChapterInBatch } from "../batch-writing/suspension";
import { keepWaitingChapter } from "../chapter-candidates/waiting-chapters";
import { logger } from "../runs/logger";
import type { ChapterCall, ReplySection } from "./chapter-call";
import type { Escalation } from "./escalation";
import { isEscalated } from "./escalation-lines";
import { describeKeptDraft, type PlacedText, TEXT_IS_IN_RUN } from "./land-chapter";

interface WhatBecame extends PlacedText {
  /** The chapter was skipped or given up. */
  isDisposedOf?: true;
}

/** Offers the written chapter to the author, or says why there is nothing to offer. */
export async function candidateSection(
  call: ChapterCall,
  escalation: Escalation,
  { created, file, failure, isDisposedOf }: WhatBecame,
): Promise<ReplySection> {
  const { summary, route } = escalation;
  if (summary.isSettled) return { lines: ["作者已经定了这一稿，不用再审。"] };
  // The text is in its file already, so no patch is sent for it. The one thing left to tell is
  // that a chapter had to be made.
  if (file) return { lines: created ? [createdLine(created, "auto 档正文已随文件直落")] : [] };
  // Any other run may still hold the acceptance of an earlier text.
  const accepted = summary.status === "completed" ? summary.chapter_accept : undefined;
  const candidate = accepted ?? created;
  // A chapter that was disposed of is not offered even if it has an acceptance. The identity test
  // tells offer whether the candidate is the newly made chapter, which needs a line of its own.
  if (candidate && !isDisposedOf) return offer(call, escalation, candidate, candidate === created);

  const skipText = failure
    ? `新章的文件没有写成（${failure}），${describeKeptDraft(call, summary)}`
    : describeSkip(call);
  if (isEscalated(escalation)) {
    // An acceptance exists here but was not offered, so a line that claims there is no candidate
    // would be untrue.
    if (summary.chapter_accept) return { lines: [] };
    const line =
      route.action === "revise"
        ? "全自动改稿重跑后仍 escalate 且无候选——请你裁决。"
        : `灰区裁决：但无章节候选（${skipText}）——无法裁决落盘。`;
    return { lines: [line] };
  }
  // Only a route that accepted the text makes a missing candidate worth a warning; the other
  // decisions end without a line.
  const isAccepted = summary.routeDecision?.decision === "accept_as_truth";
  return { lines: isAccepted ? [`warning: accept 未持久化——${skipText}。`] : [] };
}

async function offer(
  call: ChapterCall,
  escalation: Escalation,
  offered: ChapterAcceptance,
  isCreated: boolean,
): Promise<ReplySection> {
  const { chapterId, runId, candidate, storyDecisions } = offered;
  const { context, episodeId, mode } = call;
  const { sessionId, projectPath } = context;
  clearSuspensionStreak(sessionId, episodeId);
  // A missing or empty decision list spreads nothing, so the key is left out altogether.
  const data = { chapterId, episodeId, runId, candidate, ...(storyDecisions?.length && { storyDecisions }) };
  // The page takes no proposals in that mode: nothing waits.
  if (mode !== "readonly") {
    // keepOffered swallows its errors, so the batch is marked and the offer goes out even when
    // nothing could be stored. The stored record gets its own shallow copy of the candidate.
    keepOffered(projectPath, {
      sessionId,
      createdAt: new Date().toISOString(),
      isReadBack: escalation.summary.status === "completed",
      data: { ...data, candidate: { ...candidate } },
    });
    await markWaitingChapterInBatch(context, chapterId, episodeId);
  }
  const how = "骨架章——正文随候选在工作台审阅落盘";
  return {
    lines: [
      ...(isCreated ? [createdLine(offered, how)] : []),
      `已生成章节候选（chapter ${chapterId}）${nextStep(call, escalation)}`,
    ],
    metadata: { type: "field_patch", field: "chapter_candidate", action: "set", data },
  };
}

const createdLine = ({ chapterId }: ChapterAcceptance, how: string): string =>
  `已自动建章 chapters/${chapterId}.md 并经磁盘派生登记（章未注册救场）：${how}。`;

/** A disk that refuses costs no more than that the text ends with its window. */
function keepOffered(projectPath: string, chapter: WaitingChapter): void {
  try {
    keepWaitingChapter(projectPath, chapter);
  } catch (error) {
    const { chapterId } = chapter.data;
    logger.warn({ projectPath, chapterId, err: errorMessage(error) }, "offered chapter not kept");
  }
}

function nextStep({ mode }: ChapterCall, escalation: Escalation): string {
  if (mode === "readonly") return `——只读模式不写章节文件，${TEXT_IS_IN_RUN}。`;
  const { action } = escalation.route;
  // The automatic action is asked before the escalation, because a text that was revised by itself
  // can still be escalated.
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
