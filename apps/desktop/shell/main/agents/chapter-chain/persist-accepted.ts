import { existsSync } from "node:fs";
import { join } from "node:path";
import { type ChainRunSummary, planNewChapterFile, type RunSnapshot } from "@tessary/desktop-agent";
import {
  buildAcceptStoryDecisions,
  type ChapterAcceptance,
  describeAcceptSkip,
  errorMessage,
  givenFields,
  isFilledText,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { CHAPTERS_DIR, type ChapterWriteNeeds, chapterWriteHandler } from "../../story/chapters/write-chapter";
import type { AcceptedTexts } from "./accept-chapter";
import type { ChapterRun } from "./chapter-run";

export interface PersistenceNeeds extends Pick<ChapterWriteNeeds, "toolEvents"> {
  acceptedTexts: AcceptedTexts;
  log: Logger;
}

export interface PersistenceOptions {
  /** "review" leaves the text to the author, who accepts it on the page. */
  mode: "direct" | "review";
  /** Somebody has decided on the escalation, and for this text. */
  isTrusted: boolean;
}

/** What a run has written and may keep goes into the manuscript. `summary` then says where it is, or why it is nowhere. */
export async function persistChapterAcceptIfNeeded(
  needs: PersistenceNeeds,
  run: ChapterRun,
  summary: ChainRunSummary,
  { mode, isTrusted }: PersistenceOptions,
): Promise<void> {
  const { acceptance, tag, projectPath } = run;
  const record = run.runtime.getChainSnapshot(run.sessionId);
  // Every run stores its record before it has a text.
  if (!record) return;
  if (mode === "direct" && summary.derivationStale) acceptLate(run, summary, record);
  const creation = summary.chapter_accept ? "unneeded" : await createMissingChapter(needs, run, summary, record, mode);

  const { chapter_accept: accepted, routeDecision, status } = summary;
  const isOpenEscalation = routeDecision?.decision === "escalate_user" && !isTrusted;
  const skipText = describeAcceptSkip(acceptance.skipped.reason ?? "no-chapter");
  if (accepted && !isOpenEscalation) {
    if (mode === "direct") await land(needs, run, summary, record, accepted, creation === "created");
    else needs.log.info({ tag, projectPath, chapterId: accepted.chapterId }, "chapter waits for the author's review");
  } else if (isOpenEscalation && mode === "review") {
    if (!accepted) summary.errors.push(`灰区上发：无章节候选（${skipText}）——无法落盘，请在对话中裁决处理`);
  } else if (isOpenEscalation) {
    needs.log.info({ tag, projectPath, creation }, "escalated chapter is left to the author");
    summary.errors.push(
      creation === "created"
        ? "灰区裁决：自动建章文件已落盘（#107），章节元数据待注册后补——裁决信息在 escalateFindings"
        : "灰区裁决：chapter_accept 候选未落盘（dogfood IPC 无裁决 UI）；正文在 summary.draftText，裁决信息在 escalateFindings",
    );
  } else if (routeDecision?.decision === "accept_as_truth" && creation !== "failed") {
    // A run that waits or has failed still holds the decision on a former text.
    if (status === "completed" || summary.derivationStale) summary.errors.push(`accept 未持久化——${skipText}`);
  }
}

/** The run failed while the ledgers read the accepted text: the chain itself then hands over nothing any more. */
function acceptLate({ acceptance }: ChapterRun, summary: ChainRunSummary, record: RunSnapshot): void {
  if (summary.chapter_accept) return;
  const result = acceptance.onAccept(record, { nowISO: new Date().toISOString() });
  if ("chapterId" in result) summary.chapter_accept = result;
}

async function land(
  { acceptedTexts, log }: PersistenceNeeds,
  { projectPath, tag }: ChapterRun,
  summary: ChainRunSummary,
  record: RunSnapshot,
  accepted: ChapterAcceptance,
  isCreated: boolean,
): Promise<void> {
  const { chapterId, candidate } = accepted;
  try {
    await acceptedTexts.land(record, accepted, { isReadBack: summary.status === "completed" });
    summary.chapterPersisted = true;
  } catch (error) {
    const err = errorMessage(error);
    if (isCreated) {
      log.info({ tag, projectPath, chapterId, err }, "new chapter is written; its record will follow from its file");
      acceptedTexts.note(record, candidate.content, true);
      summary.chapterPersisted = true;
    } else {
      log.error({ tag, projectPath, chapterId, err }, "accepted chapter could not be written");
      summary.errors.push(`chapter persist failed: ${err}`);
    }
  }
}

/** An episode without a chapter gets one, where its file would take the episode's place in the book. */
async function createMissingChapter(
  needs: PersistenceNeeds,
  { acceptance, projectPath, stop, tag }: ChapterRun,
  summary: ChainRunSummary,
  record: RunSnapshot,
  mode: PersistenceOptions["mode"],
): Promise<"created" | "unneeded" | "failed"> {
  const { place, skipped } = acceptance;
  const { draftTitle: title, draftText, draftWordCount: wordCount, routeDecision } = summary;
  if (skipped.reason !== undefined && skipped.reason !== "no-chapter") return "unneeded";
  const plan = planNewChapterFile(projectPath, place, title);
  if (!plan) return "unneeded";
  const { chapterId } = plan;
  if (!isFilledText(draftText)) {
    needs.log.info({ tag, projectPath, chapterId }, "chapter not created: the run has written no text");
    return "unneeded";
  }
  const content = plan.textWith(draftText);
  try {
    // Until the author has reviewed the text, the file only marks its place.
    const isMarked = mode === "review" && existsSync(join(projectPath, CHAPTERS_DIR, `${chapterId}.md`));
    const params = { chapterId, content: mode === "direct" ? content : plan.textWith() };
    const call = { params, projectDir: projectPath, sessionId: "tessary-chain-auto-create", abort: stop };
    // What the ledgers hold of the new chapter was read from this very text.
    if (!isMarked) await chapterWriteHandler({ toolEvents: needs.toolEvents }, call);
  } catch (error) {
    const err = errorMessage(error);
    needs.log.warn({ tag, projectPath, chapterId, err }, "chapter could not be created");
    needs.acceptedTexts.note(record, draftText, false);
    summary.errors.push(`chapter persist failed: ${err}`);
    return "failed";
  }
  const runId = skipped.runId ?? crypto.randomUUID();
  const { episodeId } = place;
  const nowISO = new Date().toISOString();
  summary.chapter_accept = givenFields<ChapterAcceptance>({
    chapterId,
    episodeId,
    candidate: givenFields({ content, title: plan.title, wordCount }),
    runId,
    storyDecisions: buildAcceptStoryDecisions({ routeDecision, episodeId, runId, nowISO }),
  });
  return "created";
}
