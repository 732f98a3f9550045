/*
 * Answers which cards have been out of the story for longest, measured from the latest story time
 * on record. State changes and the chapters' time windows give that anchor; mentions are then read
 * and all three are combined into gaps. Without an anchor it ends early with a reply that says so.
 * It keeps no state and gives the event loop a turn between its larger reads, since the database
 * calls block.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { type AppearanceGapStat, buildAppearanceGapStats, type TessaryMentionRow } from "@tessary/shared-contracts";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import type { LastPatchFact } from "../world-state/world-statistics";
import type { WorldStore } from "../world-state/world-store";
import { type LedgerViewNeeds, type MentionQuery, readLedgerInTurns } from "./ledger-view";
import type { MentionAppearance, MentionStore } from "./mention-store";

/** An episode that has no story time. */
const GAP_STATS_UNRESOLVED_EPISODE_MARKER = "";

/**
 * The database answers synchronously, so this bounds how long other work waits while the state
 * changes are read.
 */
const SUBJECTS_PER_TURN = 50;

/**
 * Applied after deleted cards are filtered out, so that they take none of the places.
 */
const LISTED_GAPS = 12;

export interface GapViewNeeds extends LedgerViewNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  mentionStore: Pick<MentionStore, "listRecordedEpisodeIds" | "queryMentionLedger" | "aggregateMentionAppearance">;
  worldStore: Pick<WorldStore, "listEpisodeStoryTimeWindows" | "listChangedSubjectIds" | "listLastPatchFacts">;
}

/** Whom the reader has not met for longest. */
export async function gapView(
  needs: GapViewNeeds,
  { projectId, projectDir }: { projectId: string; projectDir: string },
  query: MentionQuery,
): Promise<ToolReply> {
  const { mentionStore, worldStore } = needs;
  const entryId = query.entry_id;
  // With a card given, these are its state changes alone. The windows below stay those of the
  // whole project, so if they reach 40, the anchor is at least 40 even for a card last changed at
  // 12.
  const patches = await lastPatches(worldStore, projectId, entryId);
  const windows = worldStore.listEpisodeStoryTimeWindows(projectId);
  const anchorStoryTime = resolveAnchorStoryTime([
    ...windows.flatMap(({ storyTimeStart, storyTimeEnd }) => [storyTimeStart, storyTimeEnd]),
    ...patches.map(({ storyTime }) => storyTime),
  ]);
  // Compared with undefined because a story time of 0 is a valid anchor.
  if (anchorStoryTime === undefined) {
    return {
      title: "query_mentions: gap_stats",
      output: "无法确定故事当前时间锚点（项目尚无已提取的世界状态/章摘要）。先写几章并跑完提取链，间隔统计才有参照系。",
      metadata: { ok: false, reason: "no_anchor", view: "gap_stats" },
    };
  }

  await nextTurn();
  // The aggregate knows no filters. As soon as a card, chapter or presence is given, the ledger's
  // own rows have to be read.
  const isNarrowed = Object.values(query).some((value) => value !== undefined);
  const mentions = isNarrowed
    ? await readLedgerInTurns(needs, projectId, query)
    : (await mentionStore.aggregateMentionAppearance(projectId)).flatMap(buildGapStatsMentionRows);
  await nextTurn();
  const known = await cardIds(needs, projectDir);
  // The limit is left open here and set by the slice below, which relies on the order the gaps
  // come in. An empty `known` may mean that no document could be loaded, so it filters nobody out.
  const stats = buildAppearanceGapStats(mentions, patches, windows, anchorStoryTime, Infinity)
    // The ledger counts cards alone. Nobody has to bring back whom the author has deleted.
    .filter(({ basis, entryId }) => basis === "patches" || known.size === 0 || known.has(entryId))
    .slice(0, LISTED_GAPS);
  // The number in the title is that of the gaps listed, not of all that were found.
  return {
    title: `query_mentions: gap_stats (${stats.length})`,
    output: gapOutput(stats, anchorStoryTime, entryId),
    metadata: { ok: true, view: "gap_stats", anchorStoryTime, stats },
  };
}

async function cardIds({ projectDocuments }: GapViewNeeds, projectDir: string): Promise<ReadonlySet<string>> {
  await projectDocuments.readAhead(projectDir);
  // Without a document or cards the set is empty, which the caller takes as "unknown" rather than
  // "all deleted".
  return new Set(projectDocuments.loadProject(projectDir)?.asset_cards?.map(({ id }) => id));
}

async function lastPatches(
  worldStore: GapViewNeeds["worldStore"],
  projectId: string,
  subjectId: string | undefined,
): Promise<LastPatchFact[]> {
  if (subjectId !== undefined) return worldStore.listLastPatchFacts(projectId, subjectId);
  const patches: LastPatchFact[] = [];
  for (const [at, id] of worldStore.listChangedSubjectIds(projectId).entries()) {
    // Also true for the first subject: 120 subjects give turns at 0, 50 and 100.
    if (at % SUBJECTS_PER_TURN === 0) await nextTurn();
    patches.push(...worldStore.listLastPatchFacts(projectId, id));
  }
  return patches;
}

/** How far the story has got. */
function resolveAnchorStoryTime(storyTimes: readonly (number | null)[]): number | undefined {
  // Unknown times are skipped: null, 3, 7, 5 gives 7, and a list of nulls gives undefined.
  // Math.max would count null as 0 and answer -Infinity for an empty list.
  return storyTimes.reduce<number | undefined>(
    (latest, time) => (time === null || time <= (latest ?? -Infinity) ? latest : time),
    undefined,
  );
}

/** Leads to the same statistics as all rows of the card, which would be thousands. */
function buildGapStatsMentionRows({
  entryId,
  bestEpisodeId,
  hasUnresolvedWindow,
}: MentionAppearance): Pick<TessaryMentionRow, "entryId" | "episodeId">[] {
  // At most two rows for a card: its best chapter, and one marker that stands for all its chapters
  // without a story time.
  return [
    ...(bestEpisodeId === null ? [] : [{ entryId, episodeId: bestEpisodeId }]),
    ...(hasUnresolvedWindow ? [{ entryId, episodeId: GAP_STATS_UNRESOLVED_EPISODE_MARKER }] : []),
  ];
}

function gapOutput(stats: readonly AppearanceGapStat[], anchor: number, entryId: string | undefined): string {
  // An empty list is still a successful reply. The wording depends on whether one card or all were
  // asked about.
  if (stats.length === 0) {
    return entryId
      ? `实体 ${entryId} 没有可统计的出场记录（出场账未建立或近期一直露面）。`
      : "没有可统计的出场记录（出场账未建立，或全部实体近期都有露面）。";
  }
  return [
    `## 出场间隔统计${entryId ? `：${entryId}` : "（全部实体）"}`,
    `（锚点 = 故事当前进度 storyTime ${anchor}）`,
    ...stats.map(renderGapStat),
    "_以上为机械统计——提及也算露面；角色是否该出场、是否被读者遗忘，由你结合剧情判断。_",
  ].join("\n");
}

/**
 * The chapter can be unknown while the story time is not. The closing words say whether the gap
 * counts from a mention or from a state change, as the two are not the same claim.
 */
function renderGapStat({ entryId, basis, lastEpisodeId, lastStoryTime, storyTimeGap }: AppearanceGapStat): string {
  const last = lastEpisodeId ? `最后露面 ${lastEpisodeId}` : "最后露面章不详";
  const source = basis === "mention" ? "出场账口径（登场与被提及都算）" : "世界状态口径（最后状态变化）";
  return `- ${entryId} · ${last}（storyTime ${lastStoryTime}），距今 ${storyTimeGap} —— ${source}`;
}
