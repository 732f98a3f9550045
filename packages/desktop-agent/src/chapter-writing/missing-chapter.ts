import { existsSync } from "node:fs";
import { join } from "node:path";
import { buildAcceptStoryDecisions, type ChapterAcceptance, givenFields } from "@tessary/shared-contracts";
import { planNewChapterFile } from "../chapter-runs/new-chapter-file";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";
import type { ChapterCall } from "./chapter-call";

export interface MissingChapter {
  created?: ChapterAcceptance;
  /** Why its file could not be written. */
  failure?: string;
}

/**
 * Creates the chapter of an accepted text whose episode has none yet. Only in mode "auto" does the file hold the prose at
 * once. Does nothing when there is nothing to create or no place for it.
 */
export async function createMissingChapter(call: ChapterCall, summary: ChainRunSummary): Promise<MissingChapter> {
  const { episodeId, context, mode, acceptance } = call;
  const { reason, runId = summary.storySync?.runId ?? "auto-chapter" } = acceptance.skipped;
  const { draftText, draftTitle, draftWordCount, routeDecision, chapter_accept } = summary;
  if (chapter_accept || reason !== "no-chapter" || !isTextAccepted(summary)) return {};
  if (mode === "readonly" || context.abort.aborted) return {};

  const plan = planNewChapterFile(context.projectPath, acceptance.place, draftTitle);
  if (!plan || !draftText) {
    logger.info({ episodeId, hasDraft: Boolean(draftText) }, "write_chapter: no chapter created for the episode");
    return {};
  }
  const { chapterId, title } = plan;
  const content = plan.textWith(draftText);
  const isDirect = mode === "auto";
  // Until the author has accepted the text, the file only marks its place. What stands there already does so too.
  const isMarked = !isDirect && existsSync(join(context.projectPath, "chapters", `${chapterId}.md`));
  const failure = isMarked ? undefined : await writeFile(call, chapterId, isDirect ? content : plan.textWith());
  if (failure !== undefined) return { failure };
  logger.info({ chapterId, mode: isDirect ? "direct" : "review" }, "write_chapter: missing chapter created");
  const nowISO = new Date().toISOString();
  const created = givenFields<ChapterAcceptance>({
    chapterId,
    episodeId,
    runId,
    candidate: givenFields({ title, content, wordCount: draftWordCount }),
    storyDecisions: buildAcceptStoryDecisions({ routeDecision, episodeId, runId, nowISO }),
  });
  return { created };
}

/** Undefined when it stands on disk. */
async function writeFile({ context }: ChapterCall, chapterId: string, content: string): Promise<string | undefined> {
  const warning = "write_chapter: missing chapter could not be created";
  const caller = { projectPath: context.projectPath, context, warning };
  const { error, missing } = await callTool("chapter_write", { chapterId, content }, caller);
  if (missing) logger.warn({ chapterId }, "write_chapter: chapter_write is not there → no chapter created");
  return error;
}

/** A run that was stopped or failed on the way may hold a half revised text under its former verdict. */
export function isTextAccepted({ status, routeDecision, derivationStale }: ChainRunSummary): boolean {
  const { decision } = routeDecision ?? {};
  const isDecided = decision === "accept_as_truth" || decision === "escalate_user";
  return derivationStale === true || (status === "completed" && isDecided);
}
