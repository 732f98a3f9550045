/*
 * Lists which cards appear in which chapters, in the order of the story, as bounded text with the
 * rows as metadata. The places and labels of the chapters are gathered first, because the reader
 * needs them to sort the chapter ids. It then fetches rows in batches along that order, so the
 * rows themselves are never sorted here. The gap view uses the same reader without a story order.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import {
  chapterLabels,
  compareCodeUnits,
  givenFields,
  groupByKey,
  type QueryMentionsRequest,
  type TessaryMentionRow,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { fitsConversation, latestWithinBounds } from "../../workspace/tool-calls/tool-replies";
import type { WorldStore } from "../world-state/world-store";
import type { MentionStore } from "./mention-store";

/** Their rows are read within some 10 ms. */
const EPISODES_TOGETHER = 20;

export type MentionQuery = Omit<QueryMentionsRequest, "view">;

export interface LedgerViewNeeds {
  mentionStore: Pick<MentionStore, "listRecordedEpisodeIds" | "queryMentionLedger">;
  worldStore: Pick<WorldStore, "listEpisodeStoryTimeWindows">;
}

/**
 * The project document and the log serve the order and labels of chapters; the bare reader does
 * without them.
 */
export interface LedgerOrderNeeds extends LedgerViewNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  log: Logger;
}

/** Who appears where, chapter by chapter. */
export async function ledgerView(
  needs: LedgerOrderNeeds,
  { projectId, projectDir, sessionId }: { projectId: string; projectDir: string; sessionId: string },
  query: MentionQuery,
): Promise<ToolReply> {
  const { indexOf, labelOf } = await placesOfEpisodes(needs, projectId, projectDir);
  const rows = await readLedgerInTurns(needs, projectId, query, (one, other) => {
    // A chapter without a known place counts as Infinity and goes to the end.
    const [place, otherPlace] = [indexOf.get(one) ?? Infinity, indexOf.get(other) ?? Infinity];
    // Equal places are settled first, since Infinity minus Infinity is NaN and would spoil the
    // sort. Place 2 against an unknown one gives -Infinity, so the known chapter comes first.
    return place === otherPlace ? compareCodeUnits(one, other) : place - otherPlace;
  });
  const title = `query_mentions (${rows.length})`;
  // No rows is a valid answer, hence `ok: true`. The text names the card and chapter asked for, if
  // any.
  if (rows.length === 0) {
    const scope = [query.entry_id, query.episode_id].filter(Boolean).join(" @ ");
    return {
      title,
      output: `出场账中没有匹配的记录${scope && `（${scope}）`}。账目随写作逐章建立——历史章节需补建，近期章节写作后自动入账。`,
      metadata: { ok: true, view: "ledger", count: 0, rows },
    };
  }
  // The heading and `count` give the full number of rows even when the text shows fewer or the
  // metadata leaves them out.
  return {
    title,
    output: latestWithinBounds(
      rows,
      (kept) =>
        [
          `## 出场账：${scopeOf(query)}（${rows.length} 条）`,
          ...kept.map((row) => ledgerLine(row, labelOf.get(row.episodeId))),
        ].join("\n"),
      "可传 entry_id、episode_id 或 presence 缩小范围。",
    ),
    metadata: {
      ok: true,
      view: "ledger",
      count: rows.length,
      // What is too much for a conversation is also too much for the output, which then says so.
      rows: fitsConversation(sessionId, rows) ? rows : [],
      ...givenFields({ entryId: query.entry_id, episodeId: query.episode_id, presence: query.presence }),
    },
  };
}

/** Chapters of an imported work have no summary yet, and would otherwise stand behind those that were written last. */
async function placesOfEpisodes(
  { worldStore, projectDocuments, log }: LedgerOrderNeeds,
  projectId: string,
  projectDir: string,
): Promise<{ indexOf: ReadonlyMap<string, number>; labelOf: ReadonlyMap<string, string> }> {
  const indexOf = new Map<string, number>();
  const labelOf = new Map<string, string>();
  for (const { episodeId, episodeIndex } of worldStore.listEpisodeStoryTimeWindows(projectId)) {
    // Without an index the chapter gets neither place nor label from its summary; the outline may
    // still supply both.
    if (episodeIndex === null) continue;
    indexOf.set(episodeId, episodeIndex);
    // The index starts at 0, so index 0 is shown as 第1章.
    labelOf.set(episodeId, `第${episodeIndex + 1}章`);
  }
  // The outline improves the order but is not needed for an answer. If it cannot be loaded, the
  // places from the summaries stand.
  try {
    await projectDocuments.readAhead(projectDir);
    const document = projectDocuments.loadProject(projectDir);
    // Set after the summaries, so the outline wins where both know a chapter. Chapters that it
    // lacks keep their earlier place.
    for (const { id, index } of document?.episode_outlines ?? []) indexOf.set(id, index);
    for (const [id, label] of chapterLabels(document ?? {})) labelOf.set(id, label);
  } catch (err) {
    log.warn({ projectDir, err }, "query_mentions: chapters are ordered without the outline");
  }
  return { indexOf, labelOf };
}

/** A long novel has a hundred thousand rows: they are read with a turn of the event loop between. */
export async function readLedgerInTurns(
  { mentionStore }: Pick<LedgerViewNeeds, "mentionStore">,
  projectId: string,
  { entry_id: entryId, episode_id: episodeId, presence }: MentionQuery,
  compareEpisodes: (one: string, other: string) => number = compareCodeUnits,
): Promise<TessaryMentionRow[]> {
  // A chapter that was asked for is not checked against the recorded ones; without rows it simply
  // adds nothing.
  const episodeIds = episodeId === undefined ? mentionStore.listRecordedEpisodeIds(projectId) : [episodeId];
  // The store lists ids in no particular order, so this sort alone decides the order of the
  // result.
  episodeIds.sort(compareEpisodes);
  const rows: TessaryMentionRow[] = [];
  // 45 chapters are read as 20, 20 and 5. Each batch is a query of its own, so a chapter changed
  // between two turns is read as it is by then.
  for (let at = 0; at < episodeIds.length; at += EPISODES_TOGETHER) {
    await nextTurn();
    const together = episodeIds.slice(at, at + EPISODES_TOGETHER);
    const found = mentionStore.queryMentionLedger(projectId, { entryId, presence, episodeIds: together });
    // The store answers by episode id, which need not be the caller's order. Grouping lets the
    // loop below follow `together`; a chapter whose rows the filter excluded has no group.
    const byEpisode = groupByKey(found, (row) => row.episodeId);
    for (const id of together) rows.push(...(byEpisode.get(id) ?? []));
  }
  // Keeps the caller's own work on the rows out of the turn that read the last batch.
  await nextTurn();
  return rows;
}

/**
 * Names the card and the chapter. A filter by presence does not show in the heading.
 */
function scopeOf({ entry_id: entryId, episode_id: episodeId }: MentionQuery): string {
  if (entryId && episodeId) return `${entryId} @ ${episodeId}`;
  if (entryId) return `${entryId} 的出场史`;
  return episodeId ? `${episodeId} 的名册` : "全部账行";
}

function ledgerLine(row: TessaryMentionRow, label: string | undefined): string {
  // Spaces out a bare number, 第12章 to 第 12 章. The pattern covers the whole label, so one with more
  // text in it stays as it is.
  const place = label === undefined ? "" : `（${label.replace(/^第(\d+)章$/, "第 $1 章")}）`;
  const presence = row.presence === "present" ? "登场" : "被提及";
  // Whatever is not "full" is shown as conservative. A rewritten chapter gets there through the
  // store's degrade, which also sets `declared` to 0, so the writer's declaration leaves the line
  // too.
  const source = row.source === "full" ? "含写手申报" : "保守账（无申报）";
  return `- ${row.episodeId}${place} · ${row.entryId} · ${presence}${channelSummary(row)} · ${source}`;
}

/**
 * Tells which kinds of evidence stand behind the row, in this fixed order. With `declared` 1,
 * `coarseCount` 3 and the rest 0 it gives （申报、明写名 3 次）; with nothing above 0 the brackets are left
 * out.
 */
function channelSummary(row: TessaryMentionRow): string {
  const channels = [
    { seen: row.declared, label: "申报" },
    { seen: row.presenceShot, label: "在场记录" },
    { seen: row.planLinked, label: "计划登场" },
    { seen: row.stateChanged, label: "状态变化" },
    { seen: row.coarseCount, label: `明写名 ${row.coarseCount} 次` },
  ].filter(({ seen }) => seen > 0);
  return channels.length === 0 ? "" : `（${channels.map(({ label }) => label).join("、")}）`;
}
