import { z } from "zod";
import { countFromZero, ledgerStamp, nonEmptyText } from "../record-rules/field-rules";
import { partialRecord } from "../record-rules/partial-record";

/** Where the reader first meets a scene: a chapter number and the place within that chapter. */
export const presentationOrderSchema = z.object({
  chapter: countFromZero,
  pos: countFromZero,
});
export type PresentationOrder = z.infer<typeof presentationOrderSchema>;

/** One of the episodes across which a scene is published. */
export const presentationSpanSchema = z.object({
  episodeId: nonEmptyText,
  pos: countFromZero,
});
export type PresentationSpan = z.infer<typeof presentationSpanSchema>;

export const sceneNodeRoleSchema = z.enum(["normal", "core-anchor", "secondary-anchor", "fork-point"]);
export type SceneNodeRole = z.infer<typeof sceneNodeRoleSchema>;

/**
 * A scene has two independent coordinates: `storyTime`, when it happens in the story's world, and
 * `presentationOrder`, when it is read. A flashback is a scene where the two disagree.
 */
export const sceneNodeSchema = z.object({
  id: nonEmptyText,
  /** The narrative lines that the scene belongs to. */
  lineTags: z.array(nonEmptyText).default([]),
  episodeId: nonEmptyText.optional(),
  storyTime: countFromZero,
  storyTimeLabel: z.string().optional(),
  presentationOrder: presentationOrderSchema,
  /** Absent for a scene of a single chapter. Nothing keeps this in step with `presentationOrder` but the writer. */
  presentationSpans: z.array(presentationSpanSchema).min(1).optional(),
  role: sceneNodeRoleSchema.default("normal"),
  outcomeType: z.string().optional(),
  pacingRole: z.string().optional(),
  actRef: nonEmptyText.optional(),
  /** On a scene copied into an IF branch: the canon scene that it was copied from. */
  origin_ref: nonEmptyText.optional(),
  title: nonEmptyText.optional(),
  summary: nonEmptyText.optional(),
  /** The setting cards that take part: characters, locations, props and organisations. */
  assetRefs: z.array(nonEmptyText).optional(),
});
export type SceneNode = z.infer<typeof sceneNodeSchema>;

/** "CAUSAL": the source leads to the target. "SUSPENSE": a hook laid in the source is resolved in the target. */
export const sceneEdgeTypeSchema = z.enum(["CAUSAL", "SUSPENSE"]);
export type SceneEdgeType = z.infer<typeof sceneEdgeTypeSchema>;

export const sceneEdgeSchema = z.object({
  id: nonEmptyText,
  from: nonEmptyText,
  to: nonEmptyText,
  type: sceneEdgeTypeSchema,
});
export type SceneEdge = z.infer<typeof sceneEdgeSchema>;

/** What kind of thread a line is. It decides which checks the line has to pass. */
export const lineTopologyRoleSchema = z.enum(["converging", "parallel-worldview", "offline", "if-branch", "side"]);
export type LineTopologyRole = z.infer<typeof lineTopologyRoleSchema>;

/** How a line is set off from the main run of the story. */
export const lineDisplacementSchema = z.enum(["none", "prologue", "epilogue", "flashback", "distant"]);
export type LineDisplacement = z.infer<typeof lineDisplacementSchema>;

/** Whether the reader knows of a line from the start, or only from the point that `target` names. */
export const lineVisibilitySchema = z.discriminatedUnion("status", [
  z.object({ status: z.literal("open") }),
  z.object({ status: z.literal("hidden-until"), target: nonEmptyText }),
]);
export type LineVisibility = z.infer<typeof lineVisibilitySchema>;

export const lineWeightSchema = z.object({
  value: z.number().min(0),
  mode: z.enum(["equal", "main-sub"]).default("equal"),
});
export type LineWeight = z.infer<typeof lineWeightSchema>;

export const sceneLineSchema = z.object({
  id: nonEmptyText,
  name: nonEmptyText,
  topology_role: lineTopologyRoleSchema.default("converging"),
  mice_type: z.string().optional(),
  /** The setting card that anchors the thread. */
  thread_ref: nonEmptyText.optional(),
  weight: lineWeightSchema.optional(),
  worldEventRef: nonEmptyText.optional(),
  themeRef: nonEmptyText.optional(),
  displacement: lineDisplacementSchema.default("none"),
  visibility: lineVisibilitySchema.default({ status: "open" }),
  /** The scene that every scene of a converging line has to lead to. */
  convergence_target: nonEmptyText.optional(),
  phase_ref: nonEmptyText.optional(),
  /** Where several lines carry the mark, the first of them is the main line. */
  is_main_thread: z.boolean().optional(),
  story_time_span: z.object({ start: countFromZero, end: countFromZero }).optional(),
});
export type SceneLine = z.infer<typeof sceneLineSchema>;

/** A finding that the author has chosen to live with. */
export const sceneArtOverrideSchema = z.object({
  /** The code of the finding, such as "causal-cycle". */
  check: nonEmptyText,
  /** Ids of scenes, edges or lines, separated by commas; without them every finding of that code is exempt. */
  scope: z.string().optional(),
  reason: z.string().optional(),
});
export type SceneArtOverride = z.infer<typeof sceneArtOverrideSchema>;

/** The structure of a story without its prose. References are not verified here: `validateSceneGraph` reports them. */
export const sceneGraphSchema = z.object({
  nodes: z.array(sceneNodeSchema).default([]),
  edges: z.array(sceneEdgeSchema).default([]),
  lines: z.array(sceneLineSchema).default([]),
  art_overrides: z.array(sceneArtOverrideSchema).default([]),
  ...ledgerStamp,
});
export type SceneGraph = z.infer<typeof sceneGraphSchema>;

/** A scene as an edit names it: the id and whatever is to change. What is missing stays missing. */
export const sceneNodeWritePartial = partialRecord(sceneNodeSchema).extend({ id: nonEmptyText });
export type SceneNodeWrite = z.infer<typeof sceneNodeWritePartial>;
