/*
 * Provides two tools, one that makes a chapter's summary and one that answers questions about
 * summaries already made. A question first renews the overtaken summaries among the wanted
 * chapters, then reads the wanted ones in small groups and writes them as lines that are cut to
 * fit a reply. Renewing and reading choose their chapters by the same rule, so both see the same
 * selection. Whenever a summary has been made, its entry in the story index is refreshed in the
 * background, and the reply does not wait for that.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type ChapterStateSummary,
  type CharacterEndState,
  materializeChapterSummaryRequestSchema,
  QUERY_CHAPTER_SUMMARY_EPISODE_CAP,
  type QueryChapterSummaryRequest,
  queryChapterSummaryRequestSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { createWorkQueues } from "../../ground/work-queues";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import type { RegisteredProjectNeeds } from "../../workspace/tool-calls/registered-project";
import { fitsConversation, latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import type { StoryIndex } from "../story-index/story-index";
import type { ChapterSummary } from "../world-state/chapter-summaries";
import type { WorldStore } from "../world-state/world-store";
import { listedState, worldTool } from "../world-state/world-tool";
import { type MaterializeNeeds, materializeChapterSummaryCore } from "./materialize";

export interface SummaryToolsNeeds extends RegisteredProjectNeeds, MaterializeNeeds {
  storyIndex: Pick<StoryIndex, "reindexChapterSummaryEntry">;
}

/** Of a long story they are read within some 10 ms. */
const SUMMARIES_TOGETHER = 5;

/**
 * Joins the heading when the rows in the metadata had to go without their `summary`.
 */
const TOO_LONG = "（摘要太长，没有全部随结果保存。可用 episodeIds 缩小范围。）";

/**
 * Which chapters to answer: some that are named, or a range. `timesOnly` is for programs that want to know when all
 * chapters take place: the summaries of a long book are many times as long as its text.
 */
const summaryQuerySchema = queryChapterSummaryRequestSchema
  .extend({ timesOnly: z.boolean().optional() })
  .superRefine(({ episodeIds, fromIndex, toIndex }, context) => {
    // A text handed to `addIssue` becomes the message of the issue, so the caller reads the
    // refusal as it is written below.
    const refusal = rangeRefusal(episodeIds, fromIndex, toIndex);
    if (refusal) context.addIssue(refusal);
  });

/**
 * Answers why a query is refused, or undefined when it may run. Names and a range may come
 * together; a chapter must then satisfy both.
 */
function rangeRefusal(episodeIds?: readonly string[], fromIndex?: number, toIndex?: number): string | undefined {
  // An empty list of names passes here, since it is not undefined. `wantedEpisodes` then matches
  // nothing.
  if (!episodeIds && fromIndex === undefined && toIndex === undefined) {
    return "需提供 episodeIds 或 fromIndex/toIndex 之一作收窄（至少其一）";
  }
  // Past the first check this means that names were given without a range, so there is nothing
  // more to compare.
  if (fromIndex === undefined && toIndex === undefined) return undefined;
  if (fromIndex === undefined || toIndex === undefined) return "fromIndex 与 toIndex 须成对提供";
  if (fromIndex > toIndex) return "fromIndex 不能大于 toIndex";
  // Both ends count: 0 to 49 is 50 chapters, 0 to 50 is 51.
  const episodes = toIndex - fromIndex + 1;
  if (episodes > QUERY_CHAPTER_SUMMARY_EPISODE_CAP) {
    return `范围过大（${episodes} 章）：单次上限 ${QUERY_CHAPTER_SUMMARY_EPISODE_CAP} 章`;
  }
  return undefined;
}

/** The tools on summaries of chapters. */
export function createSummaryTools(needs: SummaryToolsNeeds): ToolHandlers {
  const { worldStore, storyIndex, log } = needs;
  // The work put in here is not awaited by the tools, so the `catch` below is what keeps a failed
  // reindex from ending as an unhandled rejection. It is logged with its project and chapter.
  const inIndexQueue = createWorkQueues();
  /** Nobody waits for it: the summary stands without. */
  const enqueueSummaryIndexWork = (projectId: string, projectDir: string, episodeId: string) =>
    inIndexQueue("", () => storyIndex.reindexChapterSummaryEntry(projectId, projectDir, episodeId)).catch((err) =>
      log.warn(
        { err, projectId, episodeId },
        "materialize_chapter_summary: derived summary-entry reindex failed - summary row stands",
      ),
    );

  return new Map([
    worldTool(needs, {
      toolId: "materialize_chapter_summary",
      parameters: materializeChapterSummaryRequestSchema,
      failure: { output: "章节摘要物化失败", reason: "materialize_failed" },
      subject: ({ episodeId }) => ({ episodeId }),
      async work({ episodeId }, { projectId, projectDir }) {
        // Has to finish before the index work is queued. If it throws, nothing is queued and no
        // success is reported.
        const materialized = await materializeChapterSummaryCore(needs, projectId, projectDir, episodeId);
        void enqueueSummaryIndexWork(projectId, projectDir, episodeId);
        const { summary, tokenEstimate, checkpointCount } = materialized;
        const { truncated } = summary;
        const flags = flagsOf(truncated, summary);
        return {
          title: `materialize_chapter_summary: ${episodeId}`,
          output: `已物化章节摘要 ${episodeId}（token≈${tokenEstimate}${flags}；checkpoint ${checkpointCount} 个）。`,
          metadata: { ok: true, episodeId, tokenEstimate, truncated, checkpointCount, summary },
        };
      },
    }),

    worldTool(needs, {
      toolId: "query_chapter_summary",
      parameters: summaryQuerySchema,
      failure: { output: "章节摘要查询失败", reason: "list_failed" },
      // `timesOnly` is split off here, so the helpers receive just the names and the range.
      async work({ timesOnly, ...query }, { projectId, projectDir, sessionId }) {
        const title = "query_chapter_summary";
        // Returns before anything is renewed or any summary is read, so this stays cheap for a
        // whole book. The times are those stored now, even where a summary is overtaken.
        if (timesOnly) {
          // The start moves under `summary`, where a full row has it too, while the end stays on
          // the row: `{ episodeId: "e2", episodeIndex: 2, storyTimeEnd: 20, summary: {
          // storyTimeStart: 20 } }`.
          const summaries = wantedEpisodes(worldStore, projectId, query).map(({ storyTimeStart, ...episode }) => ({
            ...episode,
            summary: { storyTimeStart },
          }));
          return { title, output: "", metadata: { ok: true, count: summaries.length, summaries } };
        }
        // Must come before the reading below, which would otherwise return the rows as they were
        // before the change.
        for (const episodeId of await renewOvertakenSummaries(needs, projectId, projectDir, query)) {
          void enqueueSummaryIndexWork(projectId, projectDir, episodeId);
        }
        const summaries = await listSummariesInTurns(worldStore, projectId, query);
        // Decided once for the whole result: either every row in the metadata keeps its summary or
        // none does.
        const fits = fitsConversation(sessionId, summaries);
        // Gaps can be told just for chapters asked for by name. A range says nothing of which
        // chapters ought to exist.
        const missing = query.episodeIds?.filter((id) => !summaries.some(({ episodeId }) => episodeId === id)) ?? [];
        const heading = [
          "## 章节摘要",
          ...summaries.map(summaryLine),
          ...missing.map((id) => `- ${id} — 没有摘要：还没有写，或者写了还没有读进台账`),
          ...(fits ? [] : [TOO_LONG]),
        ];
        // Made anew for each query, so the remembered lines are dropped with the reply.
        const lineOf = onceEach(contentLine);
        // The heading is part of every attempt and so counts towards the length. What gives way
        // are the content lines, in the order that `contentsOf` lays down.
        const list = latestWithinBounds(
          contentsOf(summaries),
          (kept) => [...heading, ...kept.map(lineOf)].join("\n"),
          "可用 episodeIds 或更短的章序范围分次查。",
        );
        return {
          title: `${title} (${summaries.length})`,
          output:
            summaries.length === 0
              ? "未找到匹配的章节摘要（该范围尚未物化——materialize_chapter_summary 触发或 backfill 补建）。"
              : list,
          metadata: {
            ok: true,
            count: summaries.length,
            summaries: fits ? summaries : summaries.map(({ summary, ...row }) => row),
          },
        };
      },
    }),
  ]);
}

/** Makes those of the wanted chapters anew before whose end something has changed, and answers which they were. */
async function renewOvertakenSummaries(
  needs: MaterializeNeeds,
  projectId: string,
  projectDir: string,
  query: QueryChapterSummaryRequest,
): Promise<string[]> {
  const { worldStore } = needs;
  // Covers the whole project; the query narrows it below.
  const overtaken = new Set(worldStore.listOvertakenSummaries(projectId));
  if (overtaken.size === 0) return [];
  const wanted = wantedEpisodes(worldStore, projectId, query).map(({ episodeId }) => episodeId);
  // With e1, e2 and e3 overtaken and a range from 2 to 3, e2 and e3 are renewed and e1 waits for a
  // later question.
  const renewed = wanted.filter((episodeId) => overtaken.has(episodeId));
  // Read before the loop, so that each chapter is judged by the mark it had before its summary was
  // made anew. The mark is then set again afterwards.
  const states = worldStore.listSummaryStates(projectId);
  // One after another, and a failure ends the whole query instead of answering with a summary
  // known to be overtaken.
  for (const episodeId of renewed) {
    await materializeChapterSummaryCore(needs, projectId, projectDir, episodeId);
    // Only reading the chapter again brings its facts up to date.
    if (states.get(episodeId)?.isOutdated) worldStore.markSummaryOutdated(projectId, episodeId);
  }
  return renewed;
}

/**
 * Picks chapters from the stored story time windows, without reading their summaries. A missing
 * bound counts as infinite, so a query by names alone is not limited by place.
 */
function wantedEpisodes(
  worldStore: Pick<WorldStore, "listEpisodeStoryTimeWindows">,
  projectId: string,
  { episodeIds, fromIndex = -Infinity, toIndex = Infinity }: QueryChapterSummaryRequest,
) {
  // Undefined means that names do not narrow the choice, which differs from an empty set, where no
  // chapter matches.
  const named = episodeIds && new Set(episodeIds);
  // A chapter without a place in the outline cannot lie in a range, so it is found just when no
  // range is given. Looking at `fromIndex` is enough, because the query schema accepts the two
  // bounds only as a pair.
  const isInRange = (index: number | null) =>
    index === null ? fromIndex === -Infinity : index >= fromIndex && index <= toIndex;
  return worldStore
    .listEpisodeStoryTimeWindows(projectId)
    .filter(({ episodeId, episodeIndex }) => (!named || named.has(episodeId)) && isInRange(episodeIndex));
}

/**
 * Reads the wanted summaries in groups and lets other work of the process run between them. Twelve
 * chapters are read as 5, 5 and 2, with two pauses.
 */
async function listSummariesInTurns(
  worldStore: Pick<WorldStore, "listEpisodeStoryTimeWindows" | "listChapterSummaries">,
  projectId: string,
  query: QueryChapterSummaryRequest,
): Promise<ChapterSummary[]> {
  const wanted = wantedEpisodes(worldStore, projectId, query).map(({ episodeId }) => episodeId);
  const summaries: ChapterSummary[] = [];
  for (let at = 0; at < wanted.length; at += SUMMARIES_TOGETHER) {
    // No pause before the first group, so a short answer comes without delay.
    if (at > 0) await nextTurn();
    const together = wanted.slice(at, at + SUMMARIES_TOGETHER);
    summaries.push(...worldStore.listChapterSummaries(projectId, { episodeIds: together }));
  }
  return summaries;
}

function summaryLine({ episodeId, episodeIndex, summary, tokenEstimate, truncated }: ChapterSummary): string {
  // Compared with null and not by truth, as a chapter with index 0 has a place to show.
  const place = episodeIndex === null ? "" : ` [#${episodeIndex}]`;
  const counts = [
    `终态 ${summary.characterEndStates.length}`,
    `休眠 ${summary.oracleDormant.length}`,
    `关系 ${summary.relationshipChanges.length}`,
    `伏笔 ${summary.foreshadowChanges.length}`,
    `新实体 ${summary.newEntities.length}`,
    `未决 ${summary.openPromises.length}`,
    `下章回收 ${summary.nextChapterPayoffs.length}`,
  ];
  const flags = flagsOf(truncated, summary);
  return `- ${episodeId}${place} — ${counts.join(" · ")}（≈${tokenEstimate} tokens${flags}）`;
}

/**
 * One unit that is kept or cut as a whole when the reply is too long.
 */
interface SummaryContent {
  summary: ChapterStateSummary;
  /** One subject at the chapter's end; without it, what has happened in the chapter. */
  endState?: CharacterEndState;
}

/**
 * How everybody stands comes first: of many chapters it is the longer part and tells less of them than what has happened,
 * so that is cut first.
 */
function contentsOf(summaries: readonly ChapterSummary[]): SummaryContent[] {
  // Two chapters with two subjects and one subject give three lines of subjects, followed by two
  // of events.
  return [
    ...summaries.flatMap(({ summary }) => summary.characterEndStates.map((endState) => ({ summary, endState }))),
    ...summaries.map(({ summary }) => ({ summary })),
  ];
}

/** Finding out how many fit asks for the same lines again and again, and a hero's state takes long to write. */
function onceEach<Item>(write: (item: Item) => string): (item: Item) => string {
  // Keyed by the item object itself, not by its content, so it helps as long as the same list of
  // items is passed again. An empty text counts as written too, because `??` looks for undefined.
  const written = new Map<Item, string>();
  return (item) => {
    const text = written.get(item) ?? write(item);
    written.set(item, text);
    return text;
  };
}

/**
 * JSON escapes line breaks within values, so an item always takes exactly one line of the reply.
 */
function contentLine({ summary, endState }: SummaryContent): string {
  const { episodeId } = summary;
  // `state` has to follow the spread to replace the full state with its listed form, in which a
  // very long value gives way to a hint to ask `query_world_state`.
  if (endState) return JSON.stringify({ episodeId, ...endState, state: listedState(endState.state) });
  // A chapter without a synopsis simply lacks that key, since JSON leaves out undefined values.
  const { synopsis, storyTimeStart, storyTimeEnd, relationshipChanges, foreshadowChanges } = summary;
  const { newEntities, openPromises, nextChapterPayoffs } = summary;
  return JSON.stringify({
    episodeId,
    synopsis,
    storyTimeStart,
    storyTimeEnd,
    relationshipChanges,
    foreshadowChanges,
    newEntities,
    openPromises,
    nextChapterPayoffs,
  });
}

/**
 * Starts with its own separator, so callers append it directly after the token count: a cut
 * summary with a note gives `；已截断，⚠ ` and the note, one with neither gives nothing.
 */
function flagsOf(truncated: boolean, { degradedNote }: ChapterStateSummary): string {
  const flags = [truncated && "已截断", degradedNote && `⚠ ${degradedNote}`].filter(Boolean);
  return flags.length > 0 ? `；${flags.join("，")}` : "";
}
