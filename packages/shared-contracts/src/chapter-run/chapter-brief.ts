import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { vadTripleSchema } from "../story-ledgers/emotion-curve";
import { manipulationDirectiveSchema } from "../story-ledgers/information-release";
import { promiseBeatKindSchema } from "../story-ledgers/promise-records";
import { storyDecisionSchema } from "../story-ledgers/story-decisions";

/** The rungs that a brief climbs before its chapter may be written. */
export const briefReadinessSchema = z.enum([
  "needs_plot",
  "needs_world_anchor",
  "needs_world_context",
  "needs_chapter_brief",
  "ready",
]);
export type BriefReadiness = z.infer<typeof briefReadinessSchema>;

/** A scene of the chapter, in the order of the scene graph. */
export const briefPlotPointSchema = z.object({
  sceneId: z.string(),
  /** Tells whether the scene continues from an earlier chapter or into a later one. */
  continuity: z.string().optional(),
  /** The world as it stands just before the scene. */
  stateAtT: z.unknown().optional(),
});
export type BriefPlotPoint = z.infer<typeof briefPlotPointSchema>;

/** A beat of a promise that falls into this chapter. */
export const briefPromiseTaskSchema = z.object({
  promiseId: nonEmptyText,
  title: nonEmptyText,
  summary: z.string(),
  category: z.string().optional(),
  beatKind: promiseBeatKindSchema,
  note: z.string().optional(),
  sceneRef: nonEmptyText,
  payoffExpectation: z.string().optional(),
});
export type BriefPromiseTask = z.infer<typeof briefPromiseTaskSchema>;

export const briefEmotionTargetSchema = z.object({
  emotion: z.string().optional().describe("开场时读者的情绪"),
  emotionEnd: z.string().optional().describe("结束时读者的情绪"),
  steer: z.string().optional().describe("怎样把读者从前者带到后者"),
  vad: vadTripleSchema.nullish(),
  vadEnd: vadTripleSchema.nullish(),
});
export type BriefEmotionTarget = z.infer<typeof briefEmotionTargetSchema>;

export const briefCharacterProgressionSchema = z.object({
  characterId: nonEmptyText,
  characterName: z.string().optional(),
  from: z.string(),
  to: z.string(),
  /** The turning point of the growth curve that the chapter hits. */
  turningPoint: z.string().optional(),
});
export type BriefCharacterProgression = z.infer<typeof briefCharacterProgressionSchema>;

/** A gap that the author wants. The reader audit finds no fault with it. */
const gapMarkSchema = z.object({
  location: z.string().describe("在哪里"),
  reason: z.string().describe("为什么有意留白"),
});

/** A hard finding of the last plan review, for the next compilation. */
const recompileHintSchema = z.object({
  dimension: nonEmptyText,
  /** The input that the finding was checked against. */
  grounding: nonEmptyText,
  note: nonEmptyText,
});

/**
 * What a chapter is to achieve, carried through its whole run. The author or the leader fills the described fields; the
 * others are compiled from the project. A list is absent or holds something, so that an empty one never means a third
 * thing. Only `characterProgressions` may be empty: then nobody develops in this chapter.
 */
export const chapterBriefSchema = z.object({
  goal: z.string().optional().describe("本章要达成什么"),
  ending: z.string().optional().describe("落点：本章停在哪里"),
  pov: z.string().optional().describe("视角人物与人称"),
  tone: z.string().optional().describe("本章基调"),
  readerKnows: z.string().optional().describe("读者已经知道什么"),
  protagonistKnows: z.string().optional().describe("主角已经知道什么"),
  mustHide: z.string().optional().describe("本章绝不能泄露什么"),
  hintOnly: z.string().optional().describe("只能暗示、不能说破的内容"),
  pacing: z.string().optional().describe("哪里快，哪里慢"),
  opening: z.string().optional().describe("怎样开场"),
  nextHook: z.string().optional().describe("用什么勾着读者看下一章"),
  doNotWrite: z.string().optional().describe("本章不写什么"),
  gap_whitelist: z.array(gapMarkSchema).min(1).optional().describe("作者有意隐瞒、延后或省略的地方"),
  plotPoints: z.array(briefPlotPointSchema).optional(),
  promiseTasks: z.array(briefPromiseTaskSchema).optional(),
  openDecisions: z.array(storyDecisionSchema.pick({ id: true, summary: true, risk: true })).optional(),
  emotionTarget: briefEmotionTargetSchema.optional().describe("本章要把读者的情绪带到哪里"),
  manipulationDirectives: z.array(manipulationDirectiveSchema).min(1).optional(),
  characterProgressions: z.array(briefCharacterProgressionSchema).optional(),
  recompileHints: z.array(recompileHintSchema).min(1).optional(),
  readiness: briefReadinessSchema.optional(),
});
export type ChapterBrief = z.infer<typeof chapterBriefSchema>;
