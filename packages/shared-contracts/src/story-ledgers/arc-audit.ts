import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { arcKindSchema } from "./arc-registry";

/** Something the audit holds against an arc, always anchored in a quoted sentence. */
export const arcAuditFindingSchema = z.object({
  category: z.enum(["volume-arc", "arc-drift", "foreshadow-payoff", "theme-earning", "character-arc", "emotion-arc"]),
  /** A fault to repair, another way that works and becomes a decision, or a case for the adjudicator. */
  route: z.enum(["defect", "deviation", "gray"]),
  verdict: z.enum(["missing", "under-developed", "stalled", "drifted"]),
  entityId: nonEmptyText,
  entityLabel: nonEmptyText,
  quote: nonEmptyText,
  location: nonEmptyText,
  explanation: nonEmptyText,
  /** Goes back to the director when it plans again. */
  suggestedFix: nonEmptyText,
});
export type ArcAuditFinding = z.infer<typeof arcAuditFindingSchema>;

/** A volume retold from its prose, not folded from chapter summaries. */
const arcSummarySchema = z.object({
  synopsis: z.string(),
  lineSections: z.array(z.object({ lineId: z.string(), name: z.string(), summary: z.string() })).default([]),
  characterArcs: z.array(z.object({ characterId: z.string(), summary: z.string() })).default([]),
  emotionArcObservation: z.string().optional(),
  themeObservation: z.string().optional(),
  openThreads: z.array(z.string()).default([]),
});

export const arcAuditResultSchema = z.object({
  arcRef: nonEmptyText,
  arcKind: arcKindSchema,
  span: z.object({ fromEpisodeIndex: z.number().int(), toEpisodeIndex: z.number().int() }),
  /** Audits of a stalled arc have none. */
  arcSummary: arcSummarySchema.optional(),
  findings: z.array(arcAuditFindingSchema).default([]),
  /** The audit fell short of a full reading, so that few findings do not mean a sound arc. */
  degraded: z.boolean().default(false),
  degradationNote: z.string().optional(),
});
export type ArcAuditResult = z.infer<typeof arcAuditResultSchema>;

export const queryArcSummaryRequestSchema = z.object({ arcRef: nonEmptyText.optional() });
export type QueryArcSummaryRequest = z.infer<typeof queryArcSummaryRequestSchema>;

export const recordArcAuditRequestSchema = z.object({
  auditKind: z.enum(["closure", "stagnation"]),
  result: arcAuditResultSchema,
});
export type RecordArcAuditRequest = z.infer<typeof recordArcAuditRequestSchema>;
