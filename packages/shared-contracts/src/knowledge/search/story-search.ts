import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { clampedInteger, hitLimit, hitRanks } from "./search-parameters";

export const entryHitSchema = z.object({
  entryId: z.string(),
  projectId: z.string(),
  entryType: z.string(),
  /** "chapter" for a passage of a chapter. Only such a hit carries the fields from `chapterId` on. */
  sourceKind: z.string(),
  name: z.string(),
  bodyText: z.string(),
  visibility: z.string(),
  ...hitRanks,
  chapterId: z.string().optional(),
  chapterIndex: z.number().int().optional(),
  charStart: z.number().int().optional(),
  charEnd: z.number().int().optional(),
  paraStart: z.number().int().optional(),
  paraEnd: z.number().int().optional(),
});
export type EntryHit = z.infer<typeof entryHitSchema>;

export const entrySearchRequestSchema = z.object({
  projectId: nonEmptyText,
  query: z.string(),
  entryType: z.string().optional(),
  k: z.number().int().positive().default(10),
  status: z.string().optional(),
  visibility: z.string().optional(),
});
export type EntrySearchRequest = z.infer<typeof entrySearchRequestSchema>;

export const tessaryStoryQuerySchema = z.object({
  query: z.string().default("").describe("自然语言查询，如人物特征、场景设定、情节线索"),
  entry_type: z.string().optional().describe("条目类型过滤（如 character/location/rule）；不填则全类型"),
  status: z
    .string()
    .optional()
    .describe("只检索该状态的卡（draft=草稿 / active=定稿在用 / deprecated=已弃用 / locked=锁定禁改）；不填则全状态"),
  visibility: z.string().optional().describe("可见性过滤；当前所有条目都是 known，可不填（预留维度）"),
  k: hitLimit.describe("返回条目数（默认 10）"),
});
export type TessaryStoryQuery = z.infer<typeof tessaryStoryQuerySchema>;

export const relationQuerySchema = z.object({
  seed_entry_id: nonEmptyText,
  depth: clampedInteger({ min: 1, max: 5, fallback: 2 }),
  /** The most entries to return. */
  budget: clampedInteger({ min: 1, max: 100, fallback: 20 }),
  relation_type: z.string().optional(),
  visibility: z.enum(["public", "secret", "one_sided"]).optional(),
});
export type RelationQuery = z.infer<typeof relationQuerySchema>;

export const relationHitSchema = z.object({
  entryId: z.string(),
  projectId: z.string(),
  entryType: z.string(),
  name: z.string(),
  bodyText: z.string(),
  /** Of the last relation on the way to this entry. */
  relationType: z.string(),
  /** Relations between the seed and this entry. */
  depth: z.number().int(),
  /** Entry ids from the seed to this entry, both included. */
  viaPath: z.array(z.string()),
});
export type RelationHit = z.infer<typeof relationHitSchema>;
