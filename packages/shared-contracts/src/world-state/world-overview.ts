import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { worldPatchAxisSchema, worldPatchSchema, worldSubjectSchema } from "./world-records";

const storyTime = z.number().int();

export const worldSubjectRowSchema = worldSubjectSchema.extend({
  /** 0 for a subject that is registered but was never written. */
  patchCount: countFromZero,
  /** Null without any patch; such subjects are listed last. */
  lastStoryTime: storyTime.nullable(),
  /** Each axis that the subject's patches touch, once, in the order of the axes. */
  axes: z.array(worldPatchAxisSchema),
});
export type WorldSubjectRow = z.infer<typeof worldSubjectRowSchema>;

/** Patches by axis. An axis without patches counts 0 and is greyed out. */
export const worldAxisCountShape = z.object({
  physical: countFromZero,
  cognitive: countFromZero,
  emotional: countFromZero,
  relational: countFromZero,
  factional: countFromZero,
});

/** One point of story time on the spine of the world panel. */
export const worldAnchorRowSchema = z.object({
  t: storyTime,
  label: z.string().optional(),
  /** The episodes that this story time covers. */
  epRange: z.string().optional(),
  title: z.string().optional(),
  subjectCount: countFromZero,
  patchCount: countFromZero,
  axisCounts: worldAxisCountShape,
});
export type WorldAnchorRow = z.infer<typeof worldAnchorRowSchema>;

export const worldOverviewSchema = z.object({
  subjects: z.array(worldSubjectRowSchema),
  /** In ascending order of `t`. */
  anchors: z.array(worldAnchorRowSchema),
  patchTotal: countFromZero,
  /** Null while nothing has been extracted from the manuscript. */
  latestT: storyTime.nullable(),
  extracting: z.boolean().optional(),
});
export type WorldOverview = z.infer<typeof worldOverviewSchema>;

export const worldSliceDetailSchema = z.object({
  anchor: worldAnchorRowSchema,
  groups: z.array(z.object({ subject: worldSubjectRowSchema, patches: z.array(worldPatchSchema) })),
});
export type WorldSliceDetail = z.infer<typeof worldSliceDetailSchema>;

/** The subject's whole history; the panel filters and folds it by itself. */
export const worldSubjectDetailSchema = z.object({ patches: z.array(worldPatchSchema) });
export type WorldSubjectDetail = z.infer<typeof worldSubjectDetailSchema>;

// Project ids here are those of the project registry, not those inside the project documents.
export const worldOverviewRequestSchema = z.object({ projectId: nonEmptyText });
export type WorldOverviewRequest = z.infer<typeof worldOverviewRequestSchema>;

export const worldSliceDetailRequestSchema = z.object({ projectId: nonEmptyText, t: storyTime });
export type WorldSliceDetailRequest = z.infer<typeof worldSliceDetailRequestSchema>;

export const worldSubjectDetailRequestSchema = z.object({ projectId: nonEmptyText, subjectId: nonEmptyText });
export type WorldSubjectDetailRequest = z.infer<typeof worldSubjectDetailRequestSchema>;

export const worldChangedKindSchema = z.enum(["slice-written", "backfill", "reset", "amendment"]);
export type WorldChangedKind = z.infer<typeof worldChangedKindSchema>;

/** "backfill" and "reset" affect everything; the other two name the story time and the subjects that changed. */
export const worldChangedEventSchema = z
  .object({
    projectId: nonEmptyText,
    kind: worldChangedKindSchema,
    sliceT: storyTime.optional(),
    subjectIds: z.array(nonEmptyText).optional(),
  })
  .superRefine(({ kind, sliceT, subjectIds }, context) => {
    if (kind === "backfill" || kind === "reset") return;
    const refuse = (field: string, message: string) => context.addIssue({ code: "custom", path: [field], message });
    if (sliceT === undefined) {
      refuse("sliceT", `kind='${kind}' 必带 sliceT（该 slice 的 storyTime——L2 时点命中判定键）`);
    }
    if (subjectIds?.length === 0) refuse("subjectIds", `kind='${kind}' 的 subjectIds 须非空（无受影响主体时缺省不传）`);
  });
export type WorldChangedEvent = z.infer<typeof worldChangedEventSchema>;
