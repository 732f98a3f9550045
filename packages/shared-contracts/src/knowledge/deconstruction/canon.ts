import { z } from "zod";
import { nonEmptyText } from "../../record-rules/field-rules";
import { deconJobIdSchema, materialIdSchema } from "../identifiers";
import { deconSpanSchema } from "./book-facts";

/** In the order in which they are built. */
export const DECON_CANON_DOMAINS = ["world", "rule", "character", "tone", "timeline", "relationship"] as const;
export const deconCanonDomainSchema = z.enum(DECON_CANON_DOMAINS);
export type DeconCanonDomain = z.infer<typeof deconCanonDomainSchema>;

/** Stated by the text, or read between its lines. */
export const DECON_CANON_EVIDENCE = ["exact", "inferred"] as const;
export const deconCanonEvidenceSchema = z.enum(DECON_CANON_EVIDENCE);
export type DeconCanonEvidence = z.infer<typeof deconCanonEvidenceSchema>;

/** The `consistency` of the timeline: told in order, out of order on purpose, or in contradiction with itself. */
export const DECON_TIMELINE_CONSISTENCY = ["exact", "intentional_loose", "conflict"] as const;
export type DeconTimelineConsistency = (typeof DECON_TIMELINE_CONSISTENCY)[number];

/** What else it holds depends on the domain. */
export const deconCanonPayloadSchema = z.looseObject({ evidence: deconCanonEvidenceSchema });
export type DeconCanonPayload = z.infer<typeof deconCanonPayloadSchema>;

export const deconCanonProvenanceSchema = z.looseObject({
  source: z.literal("decon"),
  materialId: materialIdSchema,
  bookTitle: z.string().nullable(),
});
export type DeconCanonProvenance = z.infer<typeof deconCanonProvenanceSchema>;

/** Something that holds in the novel's world. */
export const deconCanonEntrySchema = z.object({
  jobId: deconJobIdSchema,
  domain: deconCanonDomainSchema,
  /** Unique within job and domain. */
  name: nonEmptyText,
  payload: deconCanonPayloadSchema,
  anchors: z.array(deconSpanSchema).min(1),
  provenance: deconCanonProvenanceSchema,
});
export type DeconCanonEntry = z.infer<typeof deconCanonEntrySchema>;
