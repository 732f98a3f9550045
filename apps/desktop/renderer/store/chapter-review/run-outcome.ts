import type { ChapterAcceptance, FieldPatchSet, ResumedChapterRun } from "@tessary/shared-contracts";
import type { PausedReview, ReviewAction } from "../../agent-panel/records";
import { translate } from "../../locales/translate";
import type { ToastLevel } from "../toasts";

export interface OutcomeToast {
  message: string;
  level: ToastLevel;
  /** Milliseconds; without one, as its level has it. */
  duration?: number;
}

/** What a run that has left its pause leaves to the author. */
export interface RunOutcome {
  patches: FieldPatchSet[];
  toasts: OutcomeToast[];
}

export interface AnsweredReview {
  sessionId: string;
  action: ReviewAction;
  paused: PausedReview | undefined;
  answer: ResumedChapterRun;
  locale: string;
}

/** The next pause, as its card shows it. */
export function nextPause(answer: ResumedChapterRun, paused: PausedReview | undefined): PausedReview {
  const { pausedStage: stage = "draft", researchSuspension, draftContent, briefContent } = answer;
  const { revisionGuard, reviewSummary, lintReport } = answer;
  const onwards: ReviewAction = stage === "final" ? "accept" : "continue";
  return {
    type: "chapter_review",
    stage,
    resumeOptions: researchSuspension ? ["redo", "abort"] : [onwards, "redo", "abort"],
    ...(paused?.chapterId && { chapterId: paused.chapterId }),
    ...(answer.draftTitle && { draftTitle: answer.draftTitle }),
    ...(draftContent !== undefined && { draftContent }),
    ...(briefContent !== undefined && { briefContent }),
    ...(researchSuspension && { researchSuspension }),
    ...(stage === "revision-guard" && revisionGuard && { revisionGuard }),
    ...(stage === "final" && reviewSummary && { reviewSummary }),
    ...(stage === "final" && lintReport !== undefined && { lintReport }),
  };
}

export function chapterCandidateEnvelope(runId: string, accept: ChapterAcceptance): FieldPatchSet {
  const { chapterId, candidate, storyDecisions } = accept;
  const data = { chapterId, runId: accept.runId, candidate, ...(storyDecisions?.length && { storyDecisions }) };
  return {
    runId,
    createdAt: new Date().toISOString(),
    patches: [{ field: "chapter_candidate", action: "set", data, fieldVersion: 1, generatedBy: "write_chapter" }],
  };
}

export function runOutcome(review: AnsweredReview): RunOutcome {
  const { sessionId, answer } = review;
  const { chapter_accept: accept, chapterPersisted, storySyncReview, errors, status } = answer;
  const patches: FieldPatchSet[] = [];
  if (accept && !chapterPersisted) patches.push(chapterCandidateEnvelope(sessionId, accept));
  if (storySyncReview?.patches.length) {
    patches.push({ runId: sessionId, createdAt: new Date().toISOString(), patches: storySyncReview.patches });
  }
  const toasts = [chapterToast(review), storySyncToast(answer)].filter((toast) => toast !== undefined);
  if (status === "error" && errors?.length) toasts.push(resumeFailed(errors.join("; ")));
  return { patches, toasts };
}

export const resumeFailed = (reason: string): OutcomeToast => ({ message: `链段续跑失败: ${reason}`, level: "error" });

function chapterToast({ action, answer, paused, locale }: AnsweredReview): OutcomeToast | undefined {
  const { chapter_accept: accept, chapterPersisted, draftTitle, draftWordCount, errors = [], status } = answer;
  const decision = answer.routeDecision?.decision;
  const awaitsReview = accept !== undefined && !chapterPersisted;

  if (action === "accept" && (accept || chapterPersisted)) {
    const title =
      draftTitle || accept?.chapterId || paused?.chapterId || translate(locale, "agent.reviewFinalFallback");
    return awaitsReview
      ? { message: translate(locale, "agent.reviewFinalAcceptedReview", { title }), level: "info", duration: 6000 }
      : { message: translate(locale, "agent.reviewFinalAccepted", { title }), level: "success", duration: 6000 };
  }

  const name = draftTitle ? `《${draftTitle}》` : `章节 ${accept?.chapterId ?? ""}`;
  const written = `写章完成：${name}${draftWordCount ? `（${draftWordCount} 字）` : ""}`;
  if (awaitsReview) {
    const next =
      decision === "escalate_user" ? "灰区裁决：审阅卡 accept=接受为真相 / reject=改稿" : "章节候选待审阅后落盘";
    return { message: `${written}——${next}`, level: "info" };
  }
  if (chapterPersisted) return { message: `${written}——已直接落盘 chapters/（全自动档）`, level: "success" };
  if (status === "completed" && (decision === "accept_as_truth" || decision === "escalate_user")) {
    return { message: `写章完成但未生成章节候选：${errors.join("; ")}`, level: "error" };
  }
  if (action !== "accept") return undefined;
  return { message: translate(locale, "agent.reviewAcceptNoOutcome"), level: "warning", duration: 7000 };
}

function storySyncToast({ storySyncReview, storySyncLanded }: ResumedChapterRun): OutcomeToast | undefined {
  if (storySyncReview?.patches.length) {
    const { note, patches } = storySyncReview;
    return { message: `正文反哺（${note}）：${patches.length} 个设定补丁待审阅`, level: "info" };
  }
  if (!storySyncLanded?.fields.length) return undefined;
  const fields = storySyncLanded.fields.map((field) => translate("zh-CN", `creative.tabs.${field}`));
  return { message: `正文反哺（${storySyncLanded.note}）：${fields.join("、")}已自动写入`, level: "success" };
}
