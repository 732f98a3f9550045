import { z } from "zod";
import { countFromZero, nonEmptyText, unitInterval } from "../../record-rules/field-rules";
import { craftTeachingAnchorSchema } from "../craft/card-records";
import { contentHashSchema } from "../identifiers";
import { deconMaterialRefSchema } from "./material-reference";

// These records belong to one version of a material's text, so that every job over the same text shares them.

/** A passage of the novel, anchored as the craft cards anchor theirs. */
export const deconSpanSchema = craftTeachingAnchorSchema;
export type DeconSpan = z.infer<typeof deconSpanSchema>;

export const DECON_ENTITY_TYPES = ["person", "place", "item", "organization", "concept"] as const;
export const deconEntityTypeSchema = z.enum(DECON_ENTITY_TYPES);
export type DeconEntityType = z.infer<typeof deconEntityTypeSchema>;

/** Who knows more than whom. */
export const DECON_INFO_GAP_TYPES = [
  /** Reader and protagonist know, the others do not. */
  "爽感预期",
  /** The reader knows, the protagonist does not. */
  "信息前置",
  /** Others know, reader and protagonist do not. */
  "悬疑未知",
  /** The protagonist knows, the reader does not. */
  "方法预期",
  /** An omniscient narrator reveals a coincidence. */
  "全知巧合",
  /** An unreliable or subjective view misleads. */
  "主观误导",
] as const;
export const deconInfoGapTypeSchema = z.enum(DECON_INFO_GAP_TYPES);
export type DeconInfoGapType = z.infer<typeof deconInfoGapTypeSchema>;

export const deconFactsSchema = z.object({
  synopsis: nonEmptyText,
  entities: z.array(z.object({ name: nonEmptyText, type: deconEntityTypeSchema, span: deconSpanSchema })),
  events: z.array(
    z.object({
      what: nonEmptyText,
      span: deconSpanSchema,
      /** The plot would not hold without it. */
      kernel: z.boolean().optional(),
    }),
  ),
  relationshipEdges: z.array(
    z.object({ from: nonEmptyText, to: nonEmptyText, kind: nonEmptyText, span: deconSpanSchema }),
  ),
  foreshadowPlanted: z.array(z.object({ hint: nonEmptyText, span: deconSpanSchema })),
  infoGap: z.array(z.object({ type: deconInfoGapTypeSchema, span: deconSpanSchema })),
});
export type DeconFacts = z.infer<typeof deconFactsSchema>;

const textVersion = { materialRef: deconMaterialRefSchema, derivedHash: contentHashSchema };

export const deconChapterFactsSchema = z.object({
  ...textVersion,
  chapterIndex: countFromZero,
  facts: deconFactsSchema,
});
export type DeconChapterFacts = z.infer<typeof deconChapterFactsSchema>;

export const deconEntityAuditSchema = z.looseObject({
  /** The text knows neither the name nor an alias. The entity is kept as a trace, and later passes leave it out. */
  hallucinationFiltered: z.boolean().optional(),
  mergedFrom: z.array(nonEmptyText).optional(),
  /** By entity type, how many chapters took the entity for one. */
  typeVotes: z.record(z.string(), countFromZero).optional(),
});
export type DeconEntityAudit = z.infer<typeof deconEntityAuditSchema>;

export const deconEntityMentionSchema = z.object({ chapterIndex: countFromZero, count: countFromZero });
export type DeconEntityMention = z.infer<typeof deconEntityMentionSchema>;

export const deconEntitySchema = z.object({
  ...textVersion,
  canonicalName: nonEmptyText,
  type: deconEntityTypeSchema,
  aliases: z.array(nonEmptyText),
  mentions: z.array(deconEntityMentionSchema),
  audit: deconEntityAuditSchema,
});
export type DeconEntity = z.infer<typeof deconEntitySchema>;

export const deconDictionaryEntrySchema = z.object({
  name: nonEmptyText,
  type: deconEntityTypeSchema,
  /** The model's own. It orders the entries for the author and approves none. */
  confidence: unitInterval,
});
export type DeconDictionaryEntry = z.infer<typeof deconDictionaryEntrySchema>;

export const deconDictionarySchema = z.object({ ...textVersion, entries: z.array(deconDictionaryEntrySchema) });
export type DeconDictionary = z.infer<typeof deconDictionarySchema>;
