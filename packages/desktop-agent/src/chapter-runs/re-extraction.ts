/*
 * Runs the extraction part of the chapter chain on a text that is already on disk and sums up what
 * the run left. A request first finds the chapter, its text and its episode, then runs the segment
 * with these as starting artifacts, and last turns the artifacts into counts, faults and a
 * proposal for the story's settings. A step that cannot go on gives a result with `ok: false` and
 * a reason for the author. Nothing is remembered between two calls.
 */
import {
  type AgentSession,
  assembleChapterChainArtifacts,
  type Chapter,
  errorMessage,
  fieldPatchEntrySchema,
  isAbortError,
  isFilledText,
  listOf,
  recordOf,
  stripChapterFrontmatter,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ReExtractResult, ReExtractStats, RunSnapshot, StorySyncProposal } from "../contracts/chapter-chain";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import type { StoredProject } from "../files/project-document-reader";
import { logger } from "../runs/logger";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { getSession } from "../sessions/session-store";
import { ABORTED_REASON, extractionModel, onBackgroundLane, requireChapterChain } from "./chain-parts";
import { readingFaults } from "./failed-axes";
import { createWorldSliceWriter } from "./world-slice-writer";
import { readChapterFile, readWrittenStory } from "./written-story";

/** It looks back on the reviews of a chapter run, and here there were none. */
const FEEDBACK_LEDGER = "feedback-ledger-node";

/** Reads a chapter back into the story's ledgers as it stands on disk, after the author has changed it. */
export function createReExtraction(parts: RuntimeParts): WorkflowRuntime["reExtractChapter"] {
  // Without a signal from the caller, one that never aborts takes its place, so the steps below
  // can pass it on unconditionally.
  return async (sessionId, { chapterId, abort = new AbortController().signal }) => {
    const session = getSession(sessionId);
    if (!session) return { ok: false, reason: "session not found" };
    const written = await readWrittenChapter(session.projectPath, chapterId);
    // The refusal brings its own `reason`, and the `episodeId` too if the chapter had been placed
    // before the reading failed.
    if ("reason" in written) return { ok: false, chapterId, ...written };

    const { episodeId } = written;
    const refuse = (reason: string, errors?: string[]): ReExtractResult => ({
      ok: false,
      reason,
      chapterId,
      episodeId,
      ...(errors && { errors }),
    });
    try {
      const { run, wordCount } = await runExtractionSegment(parts, session, written, abort);
      // Both states have to be turned away before `outcomeOf`, which judges by the artifacts
      // alone: a node that failed before leaving one would go unnoticed there.
      if (run.status === "blocked") return refuse("E 段依赖缺失（blocked——装配级问题）", run.errors);
      if (run.status === "error") {
        return refuse("E 段节点失败（error）——衍生状态未完整刷新，可重试重提取", run.errors);
      }
      // This may still be `ok: false`, when the run ended but some readings or writes are lacking.
      const result = { ...outcomeOf(run, chapterId), chapterId, episodeId, wordCount };
      logger.info({ chapterId, episodeId, ok: result.ok, ...result.stats }, "chapter re-extracted");
      return result;
    } catch (error) {
      // An abort is asked for by the caller, so it gets its own reason and no warning in the log.
      if (isAbortError(error)) return refuse(ABORTED_REASON);
      logger.warn({ chapterId, err: errorMessage(error) }, "chapter re-extraction failed");
      return refuse(`重提取执行失败：${errorMessage(error)}`);
    }
  };
}

interface WrittenChapter {
  project: StoredProject;
  chapter: Chapter;
  episodeId: string;
  text: string;
}

/**
 * The first check that fails gives the reason. A chapter that is both empty and not in the outline
 * is therefore reported as empty.
 */
async function readWrittenChapter(
  projectPath: string,
  chapterId: string,
): Promise<WrittenChapter | { reason: string; episodeId?: string }> {
  const story = await readWrittenStory(projectPath);
  if ("reason" in story) return story;
  const { project, chapters, chapterOf } = story;
  const chapter = chapters.find(({ id }) => id === chapterId);
  if (!chapter) return { reason: `章 ${chapterId} 未注册（novel.chapters 无此 id）——请先在工作台建章` };
  // `chapterOf` leads from episode to chapter, so it is searched by its value, and the first match
  // counts. Without a match `episodeId` stays undefined, which is refused only after the file has
  // been read.
  const [episodeId] = [...chapterOf].find(([, told]) => told === chapterId) ?? [];
  // Only the first section is read. A chapter without sections is looked for under its id, so `c2`
  // would be `chapters/c2.md`.
  const contentFile = chapter.sections[0]?.content_file ?? `chapters/${chapterId}.md`;
  const file = await readChapterFile(projectPath, contentFile);
  if ("problem" in file) {
    logger.warn({ chapterId, contentFile, problem: file.problem }, "chapter re-extraction: file not read");
    const reason =
      file.problem === "outside" ? `章文件路径越界（${contentFile}）——拒绝读取` : `章正文文件不可读（${contentFile}）`;
    return { reason, episodeId };
  }
  const text = stripChapterFrontmatter(file.text);
  if (text.trim() === "") return { reason: "章正文为空（剥 frontmatter 后无内容）——无可提取", episodeId };
  if (episodeId === undefined) return { reason: `「${chapter.title}」还不在大纲里，没有可以归入的一集——无法提取` };
  return { project, chapter, episodeId, text };
}

async function runExtractionSegment(
  parts: RuntimeParts,
  session: AgentSession,
  { project, chapter, episodeId, text }: WrittenChapter,
  abort: AbortSignal,
): Promise<{ run: RunSnapshot; wordCount: number }> {
  const { id: sessionId, projectPath } = session;
  const chain = requireChapterChain(parts);
  // Counted from the text without its front matter, so the result and the draft artifact carry the
  // same number.
  const wordCount = chain.recountDraftWordCount(text);
  // The model and the slice writer get the same abort signal, so that both can stop when the
  // caller gives up.
  const segment = chain.buildExtractionSegment({
    llmDeps: extractionModel(onBackgroundLane(parts.generate, sessionId), abort),
    writeWorldEvents: createWorldSliceWriter({ projectPath, sessionId, abort }),
    projectPath,
  });
  const { asset_cards } = project;
  const outline_phases = recordOf(project.outline_v2)?.phases;
  // The decisions lie under `novel` in the document, but are handed to the assembly at its top
  // level.
  const decisions = recordOf(project.novel)?.story_decisions;
  // Later entries win over the assembled ones: `draft.initial` is the text from disk in any case,
  // while cards and phases are set only if the document has them. The episode's id goes along as
  // the requirement, by which the nodes know what they read.
  const run = await chain.runChain(
    {
      chain: segment.filter(({ id }) => id !== FEEDBACK_LEDGER),
      initialArtifacts: {
        ...assembleChapterChainArtifacts({ ...project, story_decisions: decisions }, episodeId),
        "draft.initial": { title: chapter.title, text, wordCount, chapterId: chapter.id },
        ...(Array.isArray(asset_cards) && { asset_cards }),
        ...(outline_phases !== undefined && { outline_phases }),
      },
      requirement: episodeId,
    },
    { sessionContext: session, signal: abort },
  );
  return { run, wordCount };
}

/**
 * `ok` hangs on the reading faults alone; errors of the run are passed on without changing it.
 * With one failed slice and an unread promise ledger, `reason` holds both sentences joined by "；",
 * and the stats are given all the same.
 */
function outcomeOf(run: RunSnapshot, chapterId: string): ReExtractResult {
  const stats = statsOf(run.artifacts);
  const reasons = readingFaults(run.artifacts);
  const storySync = storySyncOf(run, chapterId);
  return {
    ok: reasons.length === 0,
    ...(reasons.length > 0 && { reason: reasons.join("；") }),
    stats,
    ...(run.errors.length > 0 && { errors: run.errors }),
    ...(storySync && { storySync }),
  };
}

/** What a node did not tell counts as nothing done. */
function statsOf(artifacts: RunSnapshot["artifacts"]): ReExtractStats {
  const world = recordOf(artifacts["world_state.events"]);
  const promises = recordOf(artifacts.promise_emergence);
  return {
    worldWrites: listOf(world?.writes).length,
    worldPatches: countOf(world?.totalPatches),
    worldWriteErrors: listOf(world?.writeErrors).length,
    promiseGaps: countOf(promises?.gapsDetected),
    promiseActions: countOf(promises?.actionsProduced),
    arcBeats: listOf(recordOf(artifacts.arc_emergence)?.beats).length,
    driftWarnings: listOf(recordOf(artifacts.storytime_drift)?.warnings).length,
    ...(recordOf(artifacts.emotion_verify_result)?.degraded === true && { emotionDegraded: true }),
  };
}

/**
 * Nothing is converted: the text "3" counts as 0, just like a missing value.
 */
function countOf(value: unknown): number {
  return typeof value === "number" ? value : 0;
}

function storySyncOf({ runId, artifacts }: RunSnapshot, chapterId: string): StorySyncProposal | undefined {
  const sync = recordOf(artifacts["story.sync"]);
  // The list is parsed as a whole, so a single malformed patch leaves none, and then there is no
  // proposal.
  const { data: patches = [] } = z.array(fieldPatchEntrySchema).safeParse(sync?.patches);
  if (patches.length === 0 || !isFilledText(sync?.summary)) return undefined;
  // The id that the sync gave itself comes first; that of the run steps in when it is missing or
  // empty.
  return { runId: isFilledText(sync.runId) ? sync.runId : runId, chapterId, summary: sync.summary, patches };
}
