/*
 * Lists and opens the entities in a project's index, and turns them into text. A page from
 * `listCatalogEntries` is joined in `composeCatalogResult` with the mention counts that
 * `buildAggregateMap` keys by entry id, and `renderCatalogRow` prints the joined rows;
 * `formatEntryDetail` prints what `getCatalogEntry` finds. Both queries share one test of what an
 * entity is, so an excluded kind can be neither listed nor opened by its id.
 */
import {
  type CatalogEntriesRequest,
  type CatalogRow,
  cutText,
  type EntryDetail,
  givenFields,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import { plainId, storedId } from "../../ground/database/stored-ids";
import type { MentionAggregate } from "../mentions/mention-store";
import { allOf } from "../world-state/world-rows";

/** Passages and summaries are no entities of the story. */
export const CATALOG_EXCLUDED_SOURCE_KINDS = ["chapter", "chapter_summary", "material"];

/** In UTF-16 units. */
const SUMMARY_LINE_CAP = 60;

export interface CatalogFilter extends Pick<CatalogEntriesRequest, "status" | "visibility"> {
  entryType?: string;
}

export interface CatalogEntry {
  entryId: string;
  entryType: string;
  name: string;
  summaryText: string | null;
}

export type MentionStats = Pick<CatalogRow, "mentionChapterCount" | "lastMentionEpisode">;

const IS_ENTITY = "project_id = @projectId AND source_kind NOT IN (SELECT value FROM json_each(@excluded))";
const excluded = JSON.stringify(CATALOG_EXCLUDED_SOURCE_KINDS);

/** What a project's index knows of the story's people, places, things and rules. */
export function createEntityCatalog(database: Pick<StoryDatabase, "getDb">) {
  return {
    /** A page by type and id, and how many entries there are on all pages. */
    listCatalogEntries(projectId: string, filter: CatalogFilter, { offset, limit }: { offset: number; limit: number }) {
      // The count and the page use the same conditions and values, so `total` speaks of the very
      // set that is being paged through.
      const { conditions, values } = catalogConditions(projectId, filter);
      const db = database.getDb();
      const total = db
        .prepare<[object], number>(`SELECT COUNT(*) FROM tessary_entry WHERE ${conditions}`)
        .pluck()
        .get(values);
      // A fixed order keeps pages from overlapping: with limit 20 and offset 40 come the 41st to
      // the 60th entry.
      const rows = db
        .prepare<[object], CatalogEntry>(
          `SELECT ${plainId("entry_id")} AS entryId, entry_type AS entryType, name, summary_text AS summaryText
           FROM tessary_entry WHERE ${conditions} ORDER BY entry_type, entryId LIMIT @limit OFFSET @offset`,
        )
        .all({ ...values, limit, offset });
      return { total: total ?? 0, rows };
    },

    getCatalogEntry(projectId: string, entryId: string): EntryDetail | undefined {
      const db = database.getDb();
      // Callers use plain ids, so `storedId` turns theirs into the table's form for the comparison
      // and `plainId` turns it back in the answer. An id of an excluded kind gives undefined, just
      // like an unknown one.
      return db
        .prepare<[object], EntryDetail>(
          `SELECT ${plainId("entry_id")} AS entryId, entry_type AS entryType, name, summary_text AS summaryText,
             body_text AS bodyText, status, visibility
           FROM tessary_entry WHERE entry_id = @id AND ${IS_ENTITY}`,
        )
        .get({ projectId, excluded, id: storedId(db, "tessary_entry", projectId, entryId) });
    },
  };
}

/** A filter that is given holds even when it is empty. */
export function catalogConditions(projectId: string, { entryType, status, visibility }: CatalogFilter) {
  // Tested against undefined, not for truth: an empty `entryType` asks for entries whose type is
  // empty, whereas `buildRrfQuery` drops empty filters.
  const conditions = allOf(
    IS_ENTITY,
    entryType !== undefined && "entry_type = @entryType",
    status !== undefined && "status = @status",
    visibility !== undefined && "visibility = @visibility",
  );
  return { conditions, values: { projectId, excluded, entryType, status, visibility } };
}

/** By entry. */
export function buildAggregateMap(aggregates: readonly MentionAggregate[]): Map<string, MentionStats> {
  // Should an entry come twice, the later aggregate wins.
  return new Map(
    aggregates.map(({ entryId, chapterCount, lastEpisodeId }) => [
      entryId,
      { mentionChapterCount: chapterCount, lastMentionEpisode: lastEpisodeId },
    ]),
  );
}

export function composeCatalogResult(
  entries: readonly CatalogEntry[],
  aggregates: ReadonlyMap<string, MentionStats>,
): CatalogRow[] {
  // Keeps the order of the page. An entry without an aggregate spreads undefined, which adds no
  // mention fields; the renderers read that as no record, not as zero.
  return entries.map(({ entryId, entryType, name, summaryText }) => {
    const summaryLine = summaryText ? cutText(summaryText, SUMMARY_LINE_CAP) : undefined;
    return givenFields({ entryId, entryType, name, summaryLine, ...aggregates.get(entryId) });
  });
}

/**
 * With 3 chapters and the last episode `ep7` the middle part reads ` · 出场 3 章，最后 ep7`. A count of
 * 0 is still printed, as only undefined leaves the part out.
 */
export function renderCatalogRow({ entryId, name, entryType, summaryLine, ...mentions }: CatalogRow): string {
  const { mentionChapterCount } = mentions;
  const appearance = mentionChapterCount === undefined ? "" : ` · 出场 ${appearanceOf(mentions)}`;
  return `- ${entryId} · ${name}（${entryType}）${appearance}${summaryLine ? ` —— ${summaryLine}` : ""}`;
}

export function formatEntryDetail(detail: EntryDetail, mentions: MentionStats): string {
  const { name, entryType, status, visibility, summaryText, bodyText } = detail;
  // The body is given whole, after an empty line, while missing status, mentions or summary are
  // each put into words.
  return [
    `## ${name}（${entryType}）`,
    `状态: ${status ?? "（无状态概念——设定散文/参考文档）"} · 可见性: ${visibility}`,
    mentions.mentionChapterCount === undefined
      ? "出场: 出场账未建立（该实体暂无登场/提及记录，或账目未随写作建立）"
      : `出场: ${appearanceOf(mentions)}`,
    `简述: ${summaryText ?? "（未生成）"}`,
    "",
    bodyText,
  ].join("\n");
}

/**
 * Expects a count: both callers test for undefined first, or the text would say "undefined 章".
 * Without a last episode only the count is given.
 */
function appearanceOf({ mentionChapterCount, lastMentionEpisode }: MentionStats): string {
  return `${mentionChapterCount} 章${lastMentionEpisode ? `，最后 ${lastMentionEpisode}` : ""}`;
}
