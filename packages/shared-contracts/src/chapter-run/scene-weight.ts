import { z } from "zod";
import { countFromZero, nonEmptyText } from "../record-rules/field-rules";
import { sceneNodeRoleSchema } from "../scene-graph/scene-records";
import { vadTripleSchema } from "../story-ledgers/emotion-curve";
import { promiseBeatKindSchema } from "../story-ledgers/promise-records";

export const scenePromiseBeatSchema = z.object({
  promiseId: nonEmptyText,
  kind: promiseBeatKindSchema,
  promiseTitle: z.string().optional(),
});
export type ScenePromiseBeat = z.infer<typeof scenePromiseBeatSchema>;

export const sceneEmotionSignalSchema = z.object({
  sceneMood: z.string().optional(),
  sceneVad: vadTripleSchema.nullish(),
  characters: z
    .array(z.object({ characterId: nonEmptyText, emotion: nonEmptyText, emotionEnd: z.string().optional() }))
    .default([]),
});
export type SceneEmotionSignal = z.infer<typeof sceneEmotionSignalSchema>;

export const sceneInfoReleaseSignalSchema = z.object({
  entryCount: countFromZero,
  /** Each directive mode once. */
  modes: z.array(z.string()).default([]),
  revealCount: countFromZero,
  withholdCount: countFromZero,
});
export type SceneInfoReleaseSignal = z.infer<typeof sceneInfoReleaseSignalSchema>;

export const sceneWorldStateSubjectSchema = z.object({
  subjectId: nonEmptyText,
  patchCount: countFromZero,
});
export type SceneWorldStateSubject = z.infer<typeof sceneWorldStateSubjectSchema>;

/** What a scene of a batch weighs, so that the leader can judge whether it deserves a question to the author. */
export const sceneWeightSignalSchema = z.object({
  sceneId: nonEmptyText,
  episodeId: nonEmptyText.optional(),
  chapterId: nonEmptyText.optional(),
  storyTime: countFromZero,
  storyTimeLabel: z.string().optional(),
  role: z.string(),
  /** The role once more, where it is one of an anchor. */
  anchorType: sceneNodeRoleSchema.exclude(["normal"]).optional(),
  lineTags: z.array(z.string()).default([]),
  outcomeType: z.string().optional(),
  pacingRole: z.string().optional(),
  /** Incoming and outgoing edges together. */
  causalEdgeCount: countFromZero,
  promiseBeats: z.array(scenePromiseBeatSchema).default([]),
  /** Titles of the open promises that have to be paid off by the scene's episode. */
  promiseDueTitles: z.array(z.string()).default([]),
  emotion: sceneEmotionSignalSchema.optional(),
  infoRelease: sceneInfoReleaseSignalSchema.optional(),
  worldStateSubjects: z.array(sceneWorldStateSubjectSchema).default([]),
  /** Where the outline is not "rich", the leader leans on what is already written. */
  outlineRichness: z.enum(["rich", "sparse", "none"]),
});
export type SceneWeightSignal = z.infer<typeof sceneWeightSignalSchema>;
