import { z } from "zod";
import { countFromZero, nonEmptyText } from "../../record-rules/field-rules";

export const CATALOG_ENTRIES_LIMIT_DEFAULT = 20;
export const CATALOG_ENTRIES_LIMIT_MAX = 100;

export const catalogEntriesRequestSchema = z.object({
  entry_type: z.string().optional().describe("只列该类型的条目（如 character/location/rule）；不填则全部类型"),
  status: z
    .string()
    .optional()
    .describe("只列该状态的卡（draft=草稿 / active=定稿在用 / deprecated=已弃用 / locked=锁定禁改）；不填则全状态"),
  visibility: z.string().optional().describe("可见性过滤；当前所有条目都是 known，可不填（预留维度）"),
  offset: countFromZero.optional().describe("跳过前多少条（翻页用；默认 0）"),
  limit: z
    .number()
    .int()
    .min(1)
    .max(CATALOG_ENTRIES_LIMIT_MAX)
    .default(CATALOG_ENTRIES_LIMIT_DEFAULT)
    .describe(`本页行数（默认 ${CATALOG_ENTRIES_LIMIT_DEFAULT}，最大 ${CATALOG_ENTRIES_LIMIT_MAX}）`),
});
export type CatalogEntriesRequest = z.infer<typeof catalogEntriesRequestSchema>;

/** Where the chapters written so far speak of an entry. Both are missing while nothing is recorded. */
const mentionStatsSchema = z.object({
  mentionChapterCount: countFromZero.optional(),
  lastMentionEpisode: z.string().optional(),
});

export const catalogRowSchema = z.object({
  entryId: nonEmptyText,
  entryType: nonEmptyText,
  name: nonEmptyText,
  /** The entry's summary in one short line. */
  summaryLine: z.string().optional(),
  ...mentionStatsSchema.shape,
});
export type CatalogRow = z.infer<typeof catalogRowSchema>;

export const catalogPageSchema = z.object({
  /** All entries that pass the filters, on whichever page they stand. */
  total: countFromZero,
  rows: z.array(catalogRowSchema),
});
export type CatalogPage = z.infer<typeof catalogPageSchema>;

export const getEntryRequestSchema = z.object({
  entry_id: nonEmptyText.describe("要查看详情的条目 id（来自实体目录行或检索结果）"),
});
export type GetEntryRequest = z.infer<typeof getEntryRequestSchema>;

export const entryDetailSchema = z.object({
  entryId: nonEmptyText,
  entryType: nonEmptyText,
  name: nonEmptyText,
  summaryText: z.string().nullable(),
  bodyText: z.string(),
  /** The status of a card; a setting document has none. */
  status: z.string().nullable(),
  visibility: z.string(),
});
export type EntryDetail = z.infer<typeof entryDetailSchema>;
