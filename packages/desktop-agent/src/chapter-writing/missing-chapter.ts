import {
  autoCreatedChapterFileContent,
  buildAcceptStoryDecisions,
  type ChapterAcceptance,
  givenFields,
  planAutoCreateChapter,
} from "@tessary/shared-contracts";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import type { ChapterCall } from "./chapter-call";

/**
 * Creates the chapter of an accepted text whose episode has none yet. Only in mode "auto" does the file hold the prose at
 * once. Undefined when there is nothing to create or no place for it.
 */
export async function createMissingChapter(
  call: ChapterCall,
  summary: ChainRunSummary,
): Promise<ChapterAcceptance | undefined> {
  const { episodeId, context, mode, acceptance } = call;
  const { reason, runId = summary.storySync?.runId ?? "auto-chapter" } = acceptance.skipped;
  const { draftText, draftTitle, draftWordCount, routeDecision, chapter_accept } = summary;
  if (chapter_accept || reason !== "no-chapter" || !isTextAccepted(summary)) return undefined;
  if (mode === "readonly" || context.abort.aborted) return undefined;

  const plan = planAutoCreateChapter({ ...acceptance.place, title: draftTitle });
  if (!plan || !draftText) {
    logger.info({ episodeId, hasDraft: Boolean(draftText) }, "write_chapter: no chapter created for the episode");
    return undefined;
  }
  const { stem: chapterId, title } = plan;
  const content = autoCreatedChapterFileContent(plan, draftText);
  const isDirect = mode === "auto";
  const written = await callTool(
    "chapter_write",
    { chapterId, content: isDirect ? content : autoCreatedChapterFileContent(plan) },
    { projectPath: context.projectPath, context, warning: "write_chapter: missing chapter could not be created" },
  );
  if (written.error !== undefined) {
    if (written.missing) logger.warn({ chapterId }, "write_chapter: chapter_write is not there → no chapter created");
    return undefined;
  }
  logger.info({ chapterId, mode: isDirect ? "direct" : "review" }, "write_chapter: missing chapter created");
  const nowISO = new Date().toISOString();
  return givenFields<ChapterAcceptance>({
    chapterId,
    runId,
    candidate: givenFields({ title, content, wordCount: draftWordCount }),
    storyDecisions: buildAcceptStoryDecisions({ routeDecision, episodeId, runId, nowISO }),
  });
}

/** A run that was stopped or failed on the way may hold a half revised text under its former verdict. */
export function isTextAccepted({ status, routeDecision, derivationStale }: ChainRunSummary): boolean {
  const { decision } = routeDecision ?? {};
  const isDecided = decision === "accept_as_truth" || decision === "escalate_user";
  return derivationStale === true || (status === "completed" && isDecided);
}
