import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import {
  reducedStateSchema,
  worldPatchAxisSchema,
  worldPatchInputSchema,
  worldSliceInputSchema,
  worldSubjectInputSchema,
} from "./world-records";

/** The state up to and including this story time; missing for the latest. */
const at = z.number().int().optional();
/** Top-level members to narrow states to. */
const attrs = z.array(nonEmptyText).optional();

export const queryWorldStateRequestSchema = z.object({ subjectId: nonEmptyText, at, attrs });
export type QueryWorldStateRequest = z.infer<typeof queryWorldStateRequestSchema>;

export const queryWorldSliceRequestSchema = z.object({
  /** Slices that touch these subjects. */
  subjectIds: z.array(nonEmptyText).optional(),
  /** Slices that touch a subject of this type. */
  type: z.string().optional(),
  withPatches: z.boolean().optional(),
  at,
  /** Slices read from this episode. */
  episodeId: nonEmptyText.optional(),
  /** Narrows the attached patches, never the slices. */
  axis: worldPatchAxisSchema.optional(),
  /** The same for several axes. */
  axes: z.array(worldPatchAxisSchema).optional(),
  /** Of the attached patches only each subject's last one, with the slices that hold them. */
  latestOnly: z.boolean().optional(),
});
export type QueryWorldSliceRequest = z.infer<typeof queryWorldSliceRequestSchema>;

/** Asks who refers to the subject. */
export const findWorldRefsRequestSchema = z.object({ subjectId: nonEmptyText });
export type FindWorldRefsRequest = z.infer<typeof findWorldRefsRequestSchema>;

export const writeWorldStateRequestSchema = z.object({
  slice: worldSliceInputSchema,
  patches: z.array(worldPatchInputSchema),
  /** Those seen for the first time. */
  subjects: z.array(worldSubjectInputSchema).default([]),
});
export type WriteWorldStateRequest = z.infer<typeof writeWorldStateRequestSchema>;

/** The most story times that one request may cut at. */
export const BUILD_WORLD_SNAPSHOT_ATS_MAX = 32;

export const buildWorldSnapshotRequestSchema = z
  .object({
    ats: z.array(z.number().int()).max(BUILD_WORLD_SNAPSHOT_ATS_MAX).optional(),
    at,
    /** Only these; together with `subjectCap` those that changed last fill up to it. */
    subjectIds: z.array(nonEmptyText).optional(),
    /** A chapter's place in the outline: what it tells itself, and what later ones tell of the same hour, does not count. */
    before: z.number().int().min(0).optional(),
    subjectCap: z.number().int().min(1).optional(),
    attrs,
    /** "state" when omitted. */
    projection: z.enum(["state", "cognition", "presence"]).optional(),
  })
  .refine((request) => request.ats === undefined || request.at === undefined, {
    message: "ats 与 at 互斥（二选一；都缺省 = 取最新）",
  });
export type BuildWorldSnapshotRequest = z.infer<typeof buildWorldSnapshotRequestSchema>;

/** A state that the leader doubts, for the amender to hold against the prose. */
export const worldAmendmentRequestSchema = z.object({
  subjectId: nonEmptyText,
  problemDescription: nonEmptyText,
  currentState: reducedStateSchema,
});
export type WorldAmendmentRequest = z.infer<typeof worldAmendmentRequestSchema>;

export const worldAmendmentVerdictSchema = z.object({
  /** The prose prevails: a correction that contradicts it is rejected and changes nothing. */
  decision: z.enum(["accept", "reject"]),
  reason: nonEmptyText,
  amendmentPatches: z.array(worldPatchInputSchema).default([]),
});
export type WorldAmendmentVerdict = z.infer<typeof worldAmendmentVerdictSchema>;
