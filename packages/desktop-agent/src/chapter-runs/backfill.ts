/*
 * Turns the chapter files of a project into world state and chapter summaries, and reports how
 * much of that succeeded. The story is read first, then the first episodes that have a chapter
 * file are chosen and handed to the chain in one call, and only afterwards are the summaries
 * rebuilt for the episodes the chain did not skip. Expected failures come back as a result with a
 * reason instead of an exception. Chapters that cannot be used are logged and passed over, so one
 * bad file does not stop the others.
 */
import { errorMessage, isFilledText, sceneGraphSchema } from "@tessary/shared-contracts";
import type { BackfillResult, WorldBackfillResult } from "../contracts/chapter-chain";
import type { ToolContext } from "../contracts/tool";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { logger } from "../runs/logger";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { getSession } from "../sessions/session-store";
import { toolRegistry } from "../tools/tool-registry";
import { ABORTED_REASON, extractionModel, requireChapterChain } from "./chain-parts";
import { failedAxesReason } from "./failed-axes";
import { createWorldSliceWriter } from "./world-slice-writer";
import {
  type ChapterFileProblem,
  findChapterFile,
  readChapterFile,
  readWrittenStory,
  validField,
  type WrittenStory,
} from "./written-story";

/** The leader waits for a backfill, and every episode takes five model calls. */
export const BACKFILL_EPISODE_CAP = 20;

/** Fills the world state of a project whose chapters were written before it had any, beginning with the first episodes. */
export function createBackfill(parts: RuntimeParts): WorkflowRuntime["runBackfill"] {
  // Without a signal from the caller, one that never fires stands in, so the code below need not
  // ask whether there is one.
  return async (sessionId, { abort = new AbortController().signal } = {}) => {
    const session = getSession(sessionId);
    if (!session) return { ok: false, reason: "session not found" };
    const { projectPath } = session;
    const story = await readWrittenStory(projectPath);
    if ("reason" in story) return { ok: false, ...story };
    const { episodes, leftOut } = await firstWrittenEpisodes(projectPath, story);
    if (episodes.length === 0) {
      return { ok: false, reason: "项目无可补提取的旧章正文（无 episode / 无 chapter / 无 prose 文件）" };
    }

    const emptyGraph = "runBackfill: scene_graph safeParse failed → extractor gets empty graph";
    const sceneGraph = validField(story.project, "scene_graph", sceneGraphSchema, emptyGraph);
    const context: ToolContext = { projectPath, sessionId, abort };
    let backfill: WorldBackfillResult;
    // The lookup of the chain and the choice of the model stand inside the try as well: a runtime
    // without a chain answers with a reason and does not throw.
    try {
      backfill = await requireChapterChain(parts).backfillWorldState(
        {
          episodes,
          sceneGraph,
          episodeOutlines: story.episodes,
          assetCards: story.project.asset_cards,
          projectPath,
        },
        { ...extractionModel(parts.generate, abort), writeWorldEvents: createWorldSliceWriter(context) },
      );
    } catch (error) {
      // The abort is looked at before the error, because a stopped call may fail with any message.
      // The result is marked degraded, as slices may have been written before the stop.
      if (abort.aborted) return { ok: false, degraded: true, reason: ABORTED_REASON };
      logger.warn({ projectPath, err: errorMessage(error) }, "world-state backfill failed");
      return { ok: false, reason: `backfill 执行失败：${errorMessage(error)}` };
    }
    const summaries = await materializeSummaries(backfill, context);
    // Failed summaries are listed but do not change ok, which is settled from the chain's result
    // alone.
    const result = { ...outcomeOf(backfill, leftOut), ...summaries };
    // What is missing now would look like a world state that is whole.
    return abort.aborted ? { ...result, ok: false, degraded: true, reason: ABORTED_REASON } : result;
  };
}

/** The texts of as many episodes as one backfill takes. The other chapters of a long novel are only counted. */
async function firstWrittenEpisodes(projectPath: string, story: WrittenStory) {
  // Every planned file is looked for, not just the first 20, so that the number left out counts
  // chapters that exist. With 25 planned and 3 not found, 22 remain, 20 are taken and 2 are left
  // out. A taken file that then cannot be read is not replaced by a later one.
  const found = await withoutProblems(plannedChapterFiles(story), (file) => findChapterFile(projectPath, file));
  const taken = found.slice(0, BACKFILL_EPISODE_CAP);
  const read = await withoutProblems(taken, (file) => readChapterFile(projectPath, file));
  return {
    episodes: read.map(({ episodeId, text }) => ({ episodeId, prose: text })),
    leftOut: found.length - taken.length,
  };
}

interface EpisodeFile {
  episodeId: string;
  contentFile: string;
}

/** In the order of the outline. */
function plannedChapterFiles({ episodes, chapters, chapterOf }: WrittenStory): EpisodeFile[] {
  // Only the first section's file stands for a chapter; a chapter without sections maps to
  // undefined and is dropped below.
  const files = new Map(chapters.map(({ id, sections }) => [id, sections[0]?.content_file]));
  return episodes
    .toSorted((one, other) => one.index - other.index)
    .flatMap(({ id: episodeId }) => {
      const contentFile = files.get(chapterOf.get(episodeId) ?? "");
      // An episode for which no file is known disappears here without a log line, unlike those
      // that fail in the look at the disk.
      return contentFile === undefined ? [] : { episodeId, contentFile };
    });
}

async function withoutProblems<Found extends object>(
  files: readonly EpisodeFile[],
  look: (contentFile: string) => Promise<Found | { problem: ChapterFileProblem }>,
): Promise<(EpisodeFile & Found)[]> {
  // The files are looked at side by side, yet the results keep the order of the input, on which
  // the cap relies. A look has to return its problem: a single rejection would reject the whole
  // batch, outside the caller's try.
  const looked = await Promise.all(files.map(async (file) => ({ file, found: await look(file.contentFile) })));
  return looked.flatMap(({ file, found }) => {
    if (!("problem" in found)) return { ...file, ...found };
    logger.warn(file, PROBLEM_TEXTS[found.problem]);
    return [];
  });
}

/**
 * Keyed by the problem type, so a new kind of problem does not compile until it has a text.
 */
const PROBLEM_TEXTS: Readonly<Record<ChapterFileProblem, string>> = {
  outside: "runBackfill: content_file escapes project directory → skip episode (path traversal guard)",
  unreadable: "runBackfill: content_file unreadable → skip episode",
};

/** The chapters' summaries tell of the world state too. */
async function materializeSummaries(
  { episodes }: WorldBackfillResult,
  context: ToolContext,
): Promise<Pick<BackfillResult, "summariesMaterialized" | "summaryFailed">> {
  const tool = toolRegistry.get("materialize_chapter_summary");
  if (!tool) {
    logger.warn("runBackfill: materialize_chapter_summary not registered → summaries not rebuilt");
    // Both fields stay absent, which tells the caller that nothing was tried, as opposed to a
    // count of 0.
    return {};
  }
  let summariesMaterialized = 0;
  const summaryFailed: { episodeId: string; error: string }[] = [];
  for (const { episodeId, skipped } of episodes) {
    if (skipped) continue;
    try {
      const { metadata } = await tool.execute({ episodeId }, context);
      // A tool can fail by its metadata as well as by throwing. Raising the first kind here sends
      // both through the same catch, and the loop goes on with the next episode.
      if (metadata?.ok !== true) {
        throw new Error(isFilledText(metadata?.error) ? metadata.error : "materialize failed (no error surfaced)");
      }
      summariesMaterialized++;
    } catch (failure) {
      const error = errorMessage(failure);
      logger.warn({ episodeId, err: error }, "runBackfill: chapter summary not rebuilt");
      summaryFailed.push({ episodeId, error });
    }
  }
  return { summariesMaterialized, ...(summaryFailed.length > 0 && { summaryFailed }) };
}

/**
 * Chapters beyond the cap make a result degraded but not failed: 20 written and 5 left out give ok
 * with the text 20/25. Write errors, a failed axis or nothing written make it fail, and with
 * nothing written it is degraded even when there is no reason to give.
 */
function outcomeOf(backfill: WorldBackfillResult, leftOut: number): BackfillResult {
  const { episodesProcessed, episodesWritten, totalPatches, writeErrors } = backfill;
  const reasons: string[] = [];
  if (writeErrors.length > 0) reasons.push(`${writeErrors.length} write errors (see logs)`);
  const failedAxes = failedAxesReason(backfill.failedAxes);
  if (failedAxes) reasons.push(failedAxes);
  if (leftOut > 0) {
    const progress = `已补提取 ${episodesWritten}/${episodesProcessed + leftOut} 章`;
    reasons.push(`${progress}（单次上限 ${BACKFILL_EPISODE_CAP} 章），其余 ${leftOut} 章请在写作页逐章重新提取`);
  }
  return {
    ok: episodesWritten > 0 && writeErrors.length === 0 && !failedAxes,
    episodesProcessed,
    episodesWritten,
    totalPatches,
    ...((episodesWritten === 0 || reasons.length > 0) && { degraded: true }),
    ...(reasons.length > 0 && { reason: reasons.join("；") }),
  };
}
