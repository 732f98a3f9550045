import { z } from "zod";
import { countFromZero, nonEmptyText } from "../../record-rules/field-rules";
import { type CastDeclaration, castDeclarationSchema } from "./cast-declaration";
import { type CardIndexEntry, resolveCastNames } from "./cast-names";

/** On stage in person, or only spoken or written about. */
export const mentionPresenceSchema = z.enum(["present", "mentioned"]);
export type MentionPresence = z.infer<typeof mentionPresenceSchema>;

/** "conservative": the writer declared nothing, so that only what code can see counts. */
export const mentionSourceSchema = z.enum(["full", "conservative"]);
export type MentionSource = z.infer<typeof mentionSourceSchema>;

const flag = z.literal([0, 1]);

/** What a chapter did with one card, and which of the channels saw it there. */
export const tessaryMentionRowSchema = z.object({
  /** The project's number in the registry. */
  projectId: nonEmptyText,
  episodeId: nonEmptyText,
  entryId: nonEmptyText,
  presence: mentionPresenceSchema,
  declared: flag,
  /** The world state places the card in a scene of the chapter. */
  presenceShot: flag,
  /** The text names the card. */
  coarseHit: flag,
  planLinked: flag,
  coarseCount: countFromZero,
  stateChanged: flag,
  source: mentionSourceSchema,
  updatedAt: nonEmptyText,
});
export type TessaryMentionRow = z.infer<typeof tessaryMentionRowSchema>;

/** A row before the ledger says where and when it was written. */
export type MergedMentionRow = Omit<TessaryMentionRow, "projectId" | "episodeId" | "updatedAt">;

export const recordEpisodeMentionsRequestSchema = z.object({
  episodeId: nonEmptyText,
  declaration: castDeclarationSchema.optional(),
  /** The chapter's text, in which names are counted. */
  draftText: z.string(),
  /** The cards that the chapter's planned scenes name. */
  plannedAssetRefs: z.array(nonEmptyText).optional(),
});
export type RecordEpisodeMentionsRequest = z.infer<typeof recordEpisodeMentionsRequestSchema>;

export const degradeEpisodeMentionsRequestSchema = z.object({ episodeId: nonEmptyText });
export type DegradeEpisodeMentionsRequest = z.infer<typeof degradeEpisodeMentionsRequestSchema>;

export const queryMentionsRequestSchema = z.object({
  entry_id: nonEmptyText
    .optional()
    .describe("实体条目 id——查「这个人物/实体在哪些章出场、被提及」。可从检索结果或实体目录行拿到"),
  episode_id: nonEmptyText.optional().describe("章 id——查「这一章里有谁出场、谁只被提到」"),
  presence: mentionPresenceSchema
    .optional()
    .describe("只看这一档：present=正式登场出场；mentioned=只在对话或叙述里被提到（本人没露面）。不填则两档都返回"),
  view: z
    .enum(["ledger", "gap_stats", "signals"])
    .optional()
    .describe(
      "返回形态：ledger（默认）=逐条明细；gap_stats=出场间隔统计（每个实体最后出现在哪章、隔了几章没露面——用来发现快被读者遗忘的角色）；signals=最近几章的申报对拍差异（写手报的人物表与实际落笔的出入、计划登场没写成、新面孔、别名建议）",
    ),
});
export type QueryMentionsRequest = z.infer<typeof queryMentionsRequestSchema>;

/** What code alone saw of one card in a chapter: its name in the text, its place in the world state and in the plan. */
export interface ChannelFact {
  entryId: string;
  coarseCount: number;
  presenceShot: boolean;
  planLinked: boolean;
  stateChanged: boolean;
}

export interface MentionChannels {
  cardIndex: readonly CardIndexEntry[];
  channelFacts: readonly ChannelFact[];
  declaration?: CastDeclaration;
}

/** The chapter's ledger: one row for every card that any channel saw, by entry id. */
export function mergeMentionChannels({ cardIndex, channelFacts, declaration }: MentionChannels): MergedMentionRow[] {
  const { present, mentioned } = resolveCastNames(declaration, cardIndex);
  const facts = new Map(channelFacts.map((fact) => [fact.entryId, fact]));
  const entryIds = new Set([...facts.keys(), ...present, ...mentioned]);
  return [...entryIds].sort().map((entryId) => {
    const { coarseCount = 0, presenceShot, planLinked, stateChanged }: Partial<ChannelFact> = facts.get(entryId) ?? {};
    return {
      entryId,
      presence: present.has(entryId) || presenceShot || stateChanged ? "present" : "mentioned",
      declared: asFlag(present.has(entryId) || mentioned.has(entryId)),
      presenceShot: asFlag(presenceShot),
      coarseHit: asFlag(coarseCount > 0),
      planLinked: asFlag(planLinked),
      coarseCount,
      stateChanged: asFlag(stateChanged),
      source: declaration ? "full" : "conservative",
    };
  });
}

function asFlag(seen: boolean | undefined): 0 | 1 {
  return seen ? 1 : 0;
}
