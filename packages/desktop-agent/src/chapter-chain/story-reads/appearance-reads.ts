import { setImmediate as nextTurn } from "node:timers/promises";
import {
  type AppearanceGapStat,
  buildAppearanceGapStats,
  type EpisodeStoryTimeWindow,
  isFilledText,
  listOf,
  QUERY_CHAPTER_SUMMARY_EPISODE_CAP,
  recordOf,
  recordsIn,
  type SceneGraph,
  selectScenesForEpisode,
  type TessaryMentionRow,
  tessaryMentionRowSchema,
  validItems,
} from "@tessary/shared-contracts";
import { callTool } from "../../tools/call-tool";
import { indexByEpisodeId, resolveEpisodeIndex } from "../episode-order";
import { fetchWorldPatchesViaTool } from "./world-reads";

/** Rows checked in one turn of the event loop: a long novel has tens of thousands. */
const ROWS_PER_TURN = 5000;

export interface AppearanceGaps {
  stats: AppearanceGapStat[];
  /** What could not be read, for the author and the model. */
  degradedReasons: string[];
}

/** The story time at which the chapter opens. */
export function resolveAnchorStoryTime(
  sceneGraph: SceneGraph | undefined,
  episodeId: string | undefined,
): number | undefined {
  const storyTimes = selectScenesForEpisode(sceneGraph, episodeId)
    .map(({ storyTime }) => storyTime)
    .filter(Number.isFinite);
  return storyTimes.length > 0 ? Math.min(...storyTimes) : undefined;
}

interface GapOptions {
  cap?: number;
  minGap?: number;
  assetCards?: unknown;
  /** The outlines and the chapter that is being written: only what stands before it in the book counts. */
  episodeOutlines?: unknown;
  episodeId?: string;
}

/** Who has been away from the story for longest when the chapter opens. Reads the whole ledger: ask once a node run. */
export async function fetchAppearanceGapStatsViaTools(
  projectPath: string,
  anchorStoryTime: number,
  { cap = 12, minGap = 1, assetCards, episodeOutlines, episodeId }: GapOptions = {},
): Promise<AppearanceGaps> {
  const degradedReasons: string[] = [];
  const indexes = indexByEpisodeId(episodeOutlines);
  const chapterIndex = resolveEpisodeIndex(episodeOutlines, episodeId) ?? Infinity;
  const indexOf = (episode: string | undefined) => indexes.get(episode ?? "") ?? -1;
  const ledger = await fetchMentionLedgerRowsViaTool(projectPath);
  const rows = ledger?.filter((row) => indexOf(row.episodeId) < chapterIndex);
  if (!rows) degradedReasons.push("出场账查询不可用（退世界状态口径）");
  const episodeIds = rows?.map(({ episodeId }) => episodeId) ?? [];
  const windows = await fetchEpisodeStoryTimeWindowsViaTool(projectPath, episodeIds);
  const patches = await fetchWorldPatchesViaTool(projectPath, { latestOnly: true });
  if (!patches) degradedReasons.push("世界状态查询不可用");
  const lastRead = new Map<string, string>();
  for (const row of rows ?? []) {
    if (indexOf(row.episodeId) > indexOf(lastRead.get(row.entryId))) lastRead.set(row.entryId, row.episodeId);
  }
  const stats = buildAppearanceGapStats(rows ?? [], patches ?? [], windows, anchorStoryTime, Infinity, minGap)
    .map((stat) => {
      // The reader may have met somebody in a flashback since.
      const read = lastRead.get(stat.entryId);
      return indexOf(read) > indexOf(stat.lastEpisodeId) ? { ...stat, lastEpisodeId: read } : stat;
    })
    // Nobody misses whom the chapter before has shown.
    .filter(({ lastEpisodeId }) => indexOf(lastEpisodeId) < chapterIndex - 1);
  const cards = new Map(recordsIn(assetCards).map(({ id, type }) => [id, type]));
  // The ledger counts cards alone: the others are deleted.
  const present = stats.filter(({ basis, entryId }) => basis === "patches" || cards.size === 0 || cards.has(entryId));
  const places = new Set([...cards].flatMap(([id, type]) => (type === "location" ? [id] : [])));
  return { stats: mostMissed(present, { rows: rows ?? [], places, cap }), degradedReasons };
}

interface Missed {
  rows: readonly TessaryMentionRow[];
  /** By card. */
  places: ReadonlySet<unknown>;
  cap: number;
}

/**
 * Where too many have been away, those of whom the story has shown most: nobody misses a passer-by of long ago, and a street
 * less than anybody.
 */
function mostMissed(stats: AppearanceGapStat[], { rows, places, cap }: Missed): AppearanceGapStat[] {
  const chapters = new Map<string, number>();
  for (const { entryId } of rows) chapters.set(entryId, (chapters.get(entryId) ?? 0) + 1);
  const weightOf = ({ entryId, storyTimeGap }: AppearanceGapStat) =>
    places.has(entryId) ? 0 : storyTimeGap * (chapters.get(entryId) ?? 1);
  const kept = new Set(stats.toSorted((one, other) => weightOf(other) - weightOf(one)).slice(0, cap));
  return stats.filter((stat) => kept.has(stat));
}

/** Undefined when the ledger cannot be read. */
export async function fetchMentionLedgerRowsViaTool(projectPath: string): Promise<TessaryMentionRow[] | undefined> {
  const { metadata } = await callTool(
    "query_mentions",
    { view: "ledger" },
    { projectPath, warning: "fetchMentionLedgerRowsViaTool: query_mentions failed → no mention ledger" },
  );
  if (metadata?.ok !== true || !Array.isArray(metadata.rows)) return undefined;
  const rows: TessaryMentionRow[] = [];
  for (let from = 0; from < metadata.rows.length; from += ROWS_PER_TURN) {
    if (from > 0) await nextTurn();
    rows.push(...validItems(tessaryMentionRowSchema, metadata.rows.slice(from, from + ROWS_PER_TURN)));
  }
  return rows;
}

/** Episodes that nothing is known of are left out. */
export async function fetchEpisodeStoryTimeWindowsViaTool(
  projectPath: string,
  episodeIds: readonly string[],
): Promise<EpisodeStoryTimeWindow[]> {
  const distinct = [...new Set(episodeIds)];
  const windows: EpisodeStoryTimeWindow[] = [];
  for (let from = 0; from < distinct.length; from += QUERY_CHAPTER_SUMMARY_EPISODE_CAP) {
    if (from > 0) await nextTurn();
    const chunk = distinct.slice(from, from + QUERY_CHAPTER_SUMMARY_EPISODE_CAP);
    const { metadata, missing } = await callTool(
      "query_chapter_summary",
      { episodeIds: chunk, timesOnly: true },
      {
        projectPath,
        warning: "fetchEpisodeStoryTimeWindowsViaTool: chunk failed → those episodes resolve via patches basis",
        details: { chunkSize: chunk.length },
      },
    );
    if (missing) return [];
    if (metadata?.ok === true) windows.push(...recordsIn(listOf(metadata.summaries)).flatMap(readWindow));
  }
  return windows;
}

function readWindow({ episodeId, summary, storyTimeEnd }: Record<string, unknown>): EpisodeStoryTimeWindow[] {
  if (!isFilledText(episodeId)) return [];
  const storyTimeStart = recordOf(summary)?.storyTimeStart;
  return [{ episodeId, storyTimeStart: finiteOrNull(storyTimeStart), storyTimeEnd: finiteOrNull(storyTimeEnd) }];
}

function finiteOrNull(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}
