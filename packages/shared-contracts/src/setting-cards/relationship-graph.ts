import { z } from "zod";
import { freeMap, ledgerStamp, nonEmptyText } from "../record-rules/field-rules";
import { assetCardTypeSchema } from "./card-records";

/** "debt" is any obligation, of gratitude or of blood; with "custom" the edge's label says which relation is meant. */
export const relationTypeSchema = z.enum([
  "family",
  "alliance",
  "romance",
  "rivalry",
  "mentor",
  "secret",
  "debt",
  "organization",
  "custom",
]);
export type RelationType = z.infer<typeof relationTypeSchema>;

/** Stands for one setting card, whose type it repeats. */
export const relationshipNodeSchema = z.object({
  id: nonEmptyText,
  assetCardId: nonEmptyText,
  label: z.string(),
  type: assetCardTypeSchema,
  locked: z.boolean().default(false),
});
export type RelationshipNode = z.infer<typeof relationshipNodeSchema>;

export const relationshipEdgeSchema = z.object({
  id: nonEmptyText,
  /** Ids of nodes, not of cards. */
  from: nonEmptyText,
  to: nonEmptyText,
  relationType: relationTypeSchema,
  label: z.string().optional(),
  strength: z.number().min(0).max(10).optional(),
  polarity: z.enum(["positive", "negative", "neutral", "ambivalent"]).optional(),
  /** Who knows of the bond: everyone, only those inside it, or one side only. */
  visibility: z.enum(["public", "secret", "one_sided"]).optional(),
  sourceRefs: z.array(z.string()).default([]),
  locked: z.boolean().default(false),
});
export type RelationshipEdge = z.infer<typeof relationshipEdgeSchema>;

export const relationshipGraphSchema = z.object({
  nodes: z.array(relationshipNodeSchema).default([]),
  edges: z.array(relationshipEdgeSchema).default([]),
  /** Free room for whoever draws the graph. */
  layout: freeMap.optional(),
  ...ledgerStamp,
});
export type RelationshipGraph = z.infer<typeof relationshipGraphSchema>;
