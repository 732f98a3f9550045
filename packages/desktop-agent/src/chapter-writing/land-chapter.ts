import { errorMessage } from "@tessary/shared-contracts";
import { DRAFT_KEY } from "../chapter-chain/artifact-keys";
import { describeArchivedDraft } from "../chapter-chain/chapter-archive";
import { ROUTE_DECISION_KEY } from "../chapter-chain/route";
import { getLandChapterFn } from "../chapter-runs/land-chapter-function";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import type { ChapterCall } from "./chapter-call";
import { afterBlank } from "./escalation-lines";

export const TEXT_IS_IN_RUN = "正文仍在链快照与摘要中（draftText），未被丢弃";

/** Where the author finds a text that has come into no chapter. */
export function describeKeptDraft({ context, episodeId }: ChapterCall, { draftText = "" }: ChainRunSummary): string {
  return describeArchivedDraft(context.projectPath, episodeId, draftText) ?? TEXT_IS_IN_RUN;
}

/** A run that failed on the way may have a text already. */
export function unfinishedSection(call: ChapterCall, summary: ChainRunSummary): string[] {
  const { status, draftText, derivationStale } = summary;
  if (status !== "error" || !draftText || derivationStale) return [];
  return afterBlank(`【运行中断】本章没有走完流程，也没有落盘——${describeKeptDraft(call, summary)}。`);
}

/** The text was accepted, but reading it back into the ledgers has failed. The manuscript does not wait for that. */
export async function staleDerivationSection(call: ChapterCall, summary: ChainRunSummary): Promise<string[]> {
  if (!summary.derivationStale) return [];
  const file = await landText(call, summary);
  const place = file ? `正文已先落盘 ${file}（终稿不随提取中断丢失）` : TEXT_IS_IN_RUN;
  const { errors } = summary;
  return [
    ...afterBlank(
      `【提取中断】终稿已定（route accept）但提取段中途失败——${place}。世界事件/伏笔/弧/摘要等衍生状态未更新（章标 stale）：待修复后对该章触发重提取（re-extract-chapter，W4 落地）或重跑收尾。`,
    ),
    ...(errors.length > 0 ? [`提取段错误：${errors.join("; ")}`] : []),
  ];
}

/** The file that was written, if one was. */
async function landText(call: ChapterCall, summary: ChainRunSummary): Promise<string | undefined> {
  const { context, runtime, mode, acceptance } = call;
  const { draftText: text, draftTitle: title, draftWordCount: wordCount, routeDecision } = summary;
  if (mode === "readonly" || context.abort.aborted) return undefined;
  const run = {
    runId: runtime.getChainSnapshot(context.sessionId)?.runId ?? crypto.randomUUID(),
    artifacts: { [DRAFT_KEY]: { text, title, wordCount }, [ROUTE_DECISION_KEY]: routeDecision },
  };
  const accepted = acceptance.onAccept(run, { nowISO: new Date().toISOString() });
  if ("skipReason" in accepted) return undefined;
  const { chapterId } = accepted;
  if (!acceptance.place.document.novel?.chapters.some(({ id }) => id === chapterId)) return undefined;
  try {
    return await getLandChapterFn()(context.projectPath, accepted);
  } catch (error) {
    logger.warn({ chapterId, err: errorMessage(error) }, "write_chapter: accepted text could not be written");
    return undefined;
  }
}
