import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { sceneNodeWritePartial } from "../scene-graph/scene-records";
import { promiseEntryWriteSchema } from "../story-ledgers/promise-records";

/** What a repair may say about the promise that it registers. */
const foreshadowPromiseSchema = promiseEntryWriteSchema.pick({
  id: true,
  title: true,
  summary: true,
  payoffExpectation: true,
  category: true,
  importance: true,
  deadlineEpisodeId: true,
});

/** Closes a causal gap between two scenes with a scene of its own. */
const addPlotBridgeSchema = z.object({
  op: z.literal("add_plot_bridge"),
  between: z.object({ fromSceneId: nonEmptyText, toSceneId: nonEmptyText }),
  bridgeScene: sceneNodeWritePartial,
  /** For the author's review; a bridge is joined the same way in either case. */
  causality: z.enum(["forward", "flashback"]).optional(),
});

/** Hangs an open question on a flat stretch, answered in a later scene. */
const addSuspenseSchema = z.object({
  op: z.literal("add_suspense"),
  atSceneId: nonEmptyText,
  suspenseScene: sceneNodeWritePartial.optional(),
  resolveTowardsSceneId: nonEmptyText,
});

/** Gives a payoff the plant that it lacks. */
const addForeshadowSchema = z
  .object({
    op: z.literal("add_foreshadow"),
    promise: foreshadowPromiseSchema,
    plantBeatSceneId: nonEmptyText,
    payoffBeatSceneId: nonEmptyText,
  })
  // A promise has one beat per scene: the payoff would take the plant's place.
  .refine((edit) => edit.plantBeatSceneId !== edit.payoffBeatSceneId, {
    path: ["payoffBeatSceneId"],
    message:
      "add_foreshadow: plantBeatSceneId 与 payoffBeatSceneId 不能同场（同场则 plant 被 payoff 自然键覆盖，Promise 瞬间 paid_off）",
  });

/** Turns the story after a scene, and lets the scenes in `rewireEdgesTo` follow from the twist instead. */
const insertTwistSchema = z.object({
  op: z.literal("insert_twist"),
  afterSceneId: nonEmptyText,
  twistScene: sceneNodeWritePartial,
  rewireEdgesTo: z.array(nonEmptyText).default([]),
});

/** Mends a scene whose motive is weak or whose relations do not convince. */
const reviseEventSchema = z.object({
  op: z.literal("revise_event"),
  sceneId: nonEmptyText,
  patch: sceneNodeWritePartial,
});

/** One structural repair of the story, as the director proposes it. */
export const atomicEditOpSchema = z.discriminatedUnion("op", [
  addPlotBridgeSchema,
  addSuspenseSchema,
  addForeshadowSchema,
  insertTwistSchema,
  reviseEventSchema,
]);
export type AtomicEditOp = z.infer<typeof atomicEditOpSchema>;

export const atomicEditProposalSchema = z.object({
  op: atomicEditOpSchema,
  /** The review finding that the edit answers; absent when a person proposes it. */
  sourceIssueRef: nonEmptyText.optional(),
  rationale: nonEmptyText,
  predictedEffect: nonEmptyText.optional(),
});
export type AtomicEditProposal = z.infer<typeof atomicEditProposalSchema>;

export const directorAtomicEditsEnvelopeSchema = z.object({
  atomicEditProposals: z.array(atomicEditProposalSchema).default([]),
});
export type DirectorAtomicEditsEnvelope = z.infer<typeof directorAtomicEditsEnvelopeSchema>;
