/*
 * Builds the schema of a setting card from three layers: a base that all types share, the fields
 * of one type, and a literal `type`. The eight results form a union that picks its member by that
 * literal, and the list schema applies the union to each entry. Types are inferred from the
 * schemas, so a field is declared once. Parsing drops unknown fields and fills in defaults, so the
 * parsed value, not the input, is the one to keep.
 */
import { z } from "zod";
import { freeMap, nonEmptyText } from "../record-rules/field-rules";
import { characterFieldsSchema } from "./character-fields";
import { group, text, texts } from "./field-kinds";
import { goldenFingerFieldsSchema } from "./golden-finger-fields";
import {
  locationFieldsSchema,
  loreFieldsSchema,
  organizationFieldsSchema,
  propFieldsSchema,
  ruleFieldsSchema,
  visualMotifFieldsSchema,
} from "./world-card-fields";

/** In the order in which the pages list card groups and filters. */
export const assetCardTypeSchema = z.enum([
  "character",
  "location",
  "prop",
  "organization",
  "rule",
  "visual_motif",
  "lore",
  "golden_finger",
]);
export type AssetCardType = z.infer<typeof assetCardTypeSchema>;

/** "locked" tells that the card is settled. It refuses no edit; the author's lock lies on the whole field. */
export const assetCardStatusSchema = z.enum(["draft", "active", "deprecated", "locked"]);
export type AssetCardStatus = z.infer<typeof assetCardStatusSchema>;

/**
 * Has no default in the base card: a missing tier stays missing, and resolveTier derives it from
 * the type when it is needed.
 */
export const assetCardTierSchema = z.enum(["core", "micro"]);
export type AssetCardTier = z.infer<typeof assetCardTierSchema>;

export const narrativeSchema = z.object({
  storyFunction: text.describe("在故事中的作用：主角、反派、镜像、催化剂等"),
  coreConflict: text.describe("承载的核心冲突"),
});

/**
 * The object itself takes no null; the base card adds that with nullish(). The vocabulary inside
 * is a group, so it may be null on its own.
 */
export const writingCheatSheetSchema = z.object({
  firstImpression: text.describe("应当给人的第一印象"),
  recurringImagery: texts.describe("伴随出现的意象"),
  vocabulary: group({
    verbs: texts,
    adjectives: texts,
    metaphors: texts,
    forbidden: texts.describe("写到它时不能用的词，用了就不像它"),
  }).describe("专属词汇"),
});

/**
 * Both are single texts. Lore cards also have a `truth` group of their own, which is a separate
 * field at the top of the card.
 */
export const secretsSchema = z.object({
  surface: text.describe("外人和读者起初看到的样子"),
  truth: text.describe("作者设定的真相"),
});

export const worldAndCanonSchema = z.object({
  localRules: texts.describe("与它有关的局部规则"),
  canonAnchors: texts.describe("同人：原作中的锚点；角色卡以 fanficCanon 为准"),
});

/** A light note of a relation. The structured relations live in the relationship graph; nothing keeps the two in step. */
export const cardRelationNoteSchema = z.object({
  targetId: nonEmptyText.describe("相关卡片的 id"),
  relationType: z.string(),
  label: text,
});

/**
 * Id and name are the only required fields here. Tags, relationships and sourceRefs become [] when
 * missing but refuse null, because a default replaces only undefined. The four groups at the end
 * accept both.
 */
export const assetCardBaseSchema = z.object({
  id: nonEmptyText,
  name: nonEmptyText.describe("正文里用来称呼它的名字"),
  summary: text,
  details: freeMap.optional().describe("其他字段放不下的自定义内容"),
  tags: z.array(z.string()).default([]),
  relationships: z.array(cardRelationNoteSchema).default([]),
  firstAppearance: text.describe("首次登场之处"),
  sourceRefs: z.array(z.string()).default([]).describe("依据的文件、章节或资料"),
  status: assetCardStatusSchema.default("draft"),
  tier: assetCardTierSchema
    .optional()
    .describe("core：要点常驻写作提示；micro：只列入设定清单。不填则角色、金手指、规则为 core，其余为 micro"),
  narrative: narrativeSchema.nullish(),
  writingCheatSheet: writingCheatSheetSchema.nullish(),
  secrets: secretsSchema.nullish(),
  worldAndCanon: worldAndCanonSchema.nullish(),
});

/**
 * Where both define a field, the type's own one replaces the base's. The Shape parameter carries
 * the exact fields through, so the inferred card types still know their groups.
 */
const cardWith = <Shape extends z.core.$ZodLooseShape>(fields: z.ZodObject<Shape>) =>
  assetCardBaseSchema.extend(fields.shape);

/**
 * The literal goes on last and sits at the top of the card, apart from the free-text `type` that
 * some cards have within basics.
 */
export const characterCardSchema = cardWith(characterFieldsSchema).extend({ type: z.literal("character") });
export const locationCardSchema = cardWith(locationFieldsSchema).extend({ type: z.literal("location") });
export const propCardSchema = cardWith(propFieldsSchema).extend({ type: z.literal("prop") });
export const organizationCardSchema = cardWith(organizationFieldsSchema).extend({ type: z.literal("organization") });
export const ruleCardSchema = cardWith(ruleFieldsSchema).extend({ type: z.literal("rule") });
export const visualMotifCardSchema = cardWith(visualMotifFieldsSchema).extend({ type: z.literal("visual_motif") });
export const loreCardSchema = cardWith(loreFieldsSchema).extend({ type: z.literal("lore") });
export const goldenFingerCardSchema = cardWith(goldenFingerFieldsSchema).extend({ type: z.literal("golden_finger") });

/** Told apart by `type`, so that a card is checked once, against its own record alone. */
export const assetCardSchema = z.discriminatedUnion("type", [
  characterCardSchema,
  locationCardSchema,
  propCardSchema,
  organizationCardSchema,
  ruleCardSchema,
  visualMotifCardSchema,
  loreCardSchema,
  goldenFingerCardSchema,
]);
/**
 * The type after parsing: tags, relationships, sourceRefs and status are always present, since
 * their defaults have been applied.
 */
export type AssetCard = z.infer<typeof assetCardSchema>;

/**
 * One bad card refuses the whole list. Ids are not compared, so two cards may share one, and code
 * that looks cards up by id must allow for that.
 */
export const assetCardsSchema = z.array(assetCardSchema);
