import { z } from "zod";
import { nonEmptyText } from "../record-rules/field-rules";
import { promiseBeatKindSchema, promiseDerivedStageSchema } from "../story-ledgers/promise-records";
import { reducedStateSchema } from "./world-records";

export const CHARACTER_END_STATES_CAP = 12;
export const ORACLE_DORMANT_CAP = 50_000;
export const RELATIONSHIP_CHANGES_CAP = 20;
export const FORESHADOW_CHANGES_CAP = 50_000;
export const NEW_ENTITIES_CAP = 20;
export const OPEN_PROMISES_CAP = 20;
export const NEXT_CHAPTER_PAYOFFS_CAP = 15;

const storyTime = z.number().int();

export const characterEndStateSchema = z.object({
  subjectId: nonEmptyText,
  name: z.string().optional(),
  type: nonEmptyText,
  state: reducedStateSchema,
});
export type CharacterEndState = z.infer<typeof characterEndStateSchema>;

/** A subject that the last chapters have not touched. */
export const oracleDormantEntrySchema = z.object({
  subjectId: nonEmptyText,
  name: z.string().optional(),
  lastChangedEpisodeId: z.string().optional(),
});
export type OracleDormantEntry = z.infer<typeof oracleDormantEntrySchema>;

export const relationshipChangeSchema = z.object({
  subjectId: nonEmptyText,
  path: nonEmptyText,
  summary: z.string().optional(),
  storyTime,
});
export type RelationshipChange = z.infer<typeof relationshipChangeSchema>;

export const promiseStageChangeSchema = z.object({
  from: promiseDerivedStageSchema,
  to: promiseDerivedStageSchema,
});
export type PromiseStageChange = z.infer<typeof promiseStageChangeSchema>;

export const foreshadowChangeSchema = z.object({
  promiseId: nonEmptyText,
  title: nonEmptyText,
  stageChange: promiseStageChangeSchema,
  beatKind: promiseBeatKindSchema,
  sceneRef: nonEmptyText,
});
export type ForeshadowChange = z.infer<typeof foreshadowChangeSchema>;

export const newEntitySchema = z.object({
  subjectId: nonEmptyText,
  type: nonEmptyText,
  name: z.string().optional(),
  sourceCardId: z.string().optional(),
});
export type NewEntity = z.infer<typeof newEntitySchema>;

export const openPromiseEntrySchema = z.object({
  promiseId: nonEmptyText,
  title: nonEmptyText,
  stage: promiseDerivedStageSchema,
  deadlineEpisodeId: z.string().optional(),
});
export type OpenPromiseEntry = z.infer<typeof openPromiseEntrySchema>;

export const nextChapterPayoffSchema = z.object({
  promiseId: nonEmptyText,
  title: nonEmptyText,
  note: z.string().optional(),
});
export type NextChapterPayoff = z.infer<typeof nextChapterPayoffSchema>;

/** Where the story stands at the end of a chapter, for agents that would otherwise read the prose again. */
export const chapterStateSummarySchema = z.object({
  episodeId: nonEmptyText,
  /** Null when the episode's outline is missing. */
  episodeIndex: z.number().int().nullable(),
  /** The first and the last story time of the chapter; both null when nothing was extracted from it. */
  storyTimeStart: storyTime.nullable(),
  storyTimeEnd: storyTime.nullable(),
  /** The writer's own words, added when the chapter's mentions are recorded. */
  synopsis: z.string().optional(),
  characterEndStates: z.array(characterEndStateSchema).max(CHARACTER_END_STATES_CAP).default([]),
  oracleDormant: z.array(oracleDormantEntrySchema).max(ORACLE_DORMANT_CAP).default([]),
  relationshipChanges: z.array(relationshipChangeSchema).max(RELATIONSHIP_CHANGES_CAP).default([]),
  foreshadowChanges: z.array(foreshadowChangeSchema).max(FORESHADOW_CHANGES_CAP).default([]),
  newEntities: z.array(newEntitySchema).max(NEW_ENTITIES_CAP).default([]),
  openPromises: z.array(openPromiseEntrySchema).max(OPEN_PROMISES_CAP).default([]),
  nextChapterPayoffs: z.array(nextChapterPayoffSchema).max(NEXT_CHAPTER_PAYOFFS_CAP).default([]),
  /** One of the lists was cut to its cap. */
  truncated: z.boolean().default(false),
  /** Which sources were missing, joined by "；". */
  degradedNote: z.string().optional(),
});
export type ChapterStateSummary = z.infer<typeof chapterStateSummarySchema>;

/** The most chapters that one query answers. */
export const QUERY_CHAPTER_SUMMARY_EPISODE_CAP = 50;

export const queryChapterSummaryRequestSchema = z.object({
  // An empty list would pass for "given" and then list every chapter.
  episodeIds: z.array(nonEmptyText).min(1).max(QUERY_CHAPTER_SUMMARY_EPISODE_CAP).optional(),
  fromIndex: z.number().int().optional(),
  toIndex: z.number().int().optional(),
});
export type QueryChapterSummaryRequest = z.infer<typeof queryChapterSummaryRequestSchema>;

export const materializeChapterSummaryRequestSchema = z.object({ episodeId: nonEmptyText });
export type MaterializeChapterSummaryRequest = z.infer<typeof materializeChapterSummaryRequestSchema>;
