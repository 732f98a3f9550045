import { type ChapterAcceptance, errorMessage } from "@tessary/shared-contracts";
import { describeArchivedDraft } from "../chapter-candidates/draft-archive";
import { DRAFT_KEY } from "../chapter-chain/artifact-keys";
import { ROUTE_DECISION_KEY } from "../chapter-chain/route";
import { getLandChapterFn, makeChapterOf } from "../chapter-runs/land-chapter-function";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import type { ChapterCall } from "./chapter-call";
import { afterBlank } from "./escalation-lines";

export const TEXT_IS_IN_RUN = "正文仍在链快照与摘要中（draftText），未被丢弃";

/** Where the author finds a text that has come into no chapter. */
export function describeKeptDraft({ context, episodeId }: ChapterCall, { draftText = "" }: ChainRunSummary): string {
  return describeArchivedDraft(context.projectPath, episodeId, draftText) ?? TEXT_IS_IN_RUN;
}

/** A run that was stopped or failed on the way may have a text already. */
export function unfinishedSection(call: ChapterCall, summary: ChainRunSummary): string[] {
  const { status, draftText, derivationStale } = summary;
  if ((status !== "error" && status !== "aborted") || !draftText || derivationStale) return [];
  return [
    ...afterBlank(`【运行中断】本章没有走完流程，也没有落盘——${describeKeptDraft(call, summary)}。`),
    "这一稿也在写作页等作者审。要接着走完流程，只传 episodeId 再调 write_chapter：从断掉的地方继续，不重写。",
  ];
}

export interface PlacedText {
  /** The file that holds the text. */
  file?: string;
  /** The text in the chapter that was made for it. */
  created?: ChapterAcceptance;
  /** Why the disk has taken neither. */
  failure?: string;
}

/**
 * Makes the chapter of an accepted text whose episode has none, with its heading alone while the text waits for the author.
 * In mode "auto" it lands at once; so does a text that could not be read back into the ledgers: the manuscript does not
 * wait for that.
 */
export async function placeAcceptedText(call: ChapterCall, summary: ChainRunSummary): Promise<PlacedText> {
  const { context, episodeId, runtime, mode, acceptance } = call;
  const { draftText: text, draftTitle: title, draftWordCount: wordCount, routeDecision, derivationStale } = summary;
  if (mode === "readonly" || context.abort.aborted || !isTextAccepted(summary)) return {};
  const accepted = acceptance.acceptText({
    runId: runtime.getChainSnapshot(context.sessionId)?.runId ?? crypto.randomUUID(),
    artifacts: { [DRAFT_KEY]: { text, title, wordCount }, [ROUTE_DECISION_KEY]: routeDecision },
  });
  if ("skipReason" in accepted) return {};
  const { candidate } = accepted;
  const isNew = accepted.chapterId === episodeId;
  const landsNow = derivationStale === true || (isNew && mode === "auto");
  if (!isNew && !landsNow) return {};

  const isReadBack = derivationStale !== true;
  const land = (text: ChapterAcceptance) => getLandChapterFn()(context.projectPath, text, { isReadBack });
  try {
    if (!landsNow) return { created: await makeChapterOf(accepted, land) };
    const { chapterId, path: file, text: content } = await land(accepted);
    return { file, ...(isNew && { created: { ...accepted, chapterId, candidate: { ...candidate, content } } }) };
  } catch (error) {
    const failure = errorMessage(error);
    logger.warn({ episodeId, err: failure }, "write_chapter: accepted text could not be written");
    return { failure };
  }
}

/** A run that was stopped or failed on the way may hold a half revised text under its former verdict. */
function isTextAccepted({ status, routeDecision, derivationStale, isSettled }: ChainRunSummary): boolean {
  if (isSettled) return false;
  const { decision } = routeDecision ?? {};
  const isDecided = decision === "accept_as_truth" || decision === "escalate_user";
  return derivationStale === true || (status === "completed" && isDecided);
}

/** The text was accepted, but reading it back into the ledgers has failed. */
export function staleDerivationSection({ errors, derivationStale }: ChainRunSummary, { file }: PlacedText): string[] {
  if (!derivationStale) return [];
  const place = file ? `正文已先落盘 ${file}（终稿不随提取中断丢失）` : TEXT_IS_IN_RUN;
  return [
    ...afterBlank(
      `【提取中断】终稿已定（route accept）但提取段中途失败——${place}。世界事件/伏笔/弧/摘要等衍生状态未更新（章标 stale）：待修复后对该章触发重提取（re-extract-chapter，W4 落地）或重跑收尾。`,
    ),
    ...(errors.length > 0 ? [`提取段错误：${errors.join("; ")}`] : []),
  ];
}
