import {
  groupByKey,
  type StoryTimeWindow,
  subjectsReferredTo,
  type WorldPatchAxis,
  type WorldPatchInput,
  type WorldSubjectInput,
  worldPatchAxisSchema,
} from "@tessary/shared-contracts";
import type { WorldEventsRequest } from "../contracts/chapter-chain";
import { type AxisExtraction, type ExtractedSubject, mergeSubjects } from "./axis-extraction";

/** The order in which the axes of a chapter are read and joined. */
export const WORLD_AXES = worldPatchAxisSchema.options;

export type ExtractionsByAxis = Partial<Record<WorldPatchAxis, AxisExtraction>>;

/** What a chapter changes at one story time. */
export interface MergedWrite {
  sliceId: string;
  episodeId: string;
  storyTime: number;
  /** What the model said, where it lies outside the chapter. */
  saidTimes?: number[];
  title: string;
  patches: WorldPatchInput[];
  subjects: WorldSubjectInput[];
}

/**
 * One write for each story time of the chapter, the earliest first. A model that misdates a chapter must not make it the
 * latest word on everybody, so no time leaves the bounds of `within`. The ids of the slices depend on nothing else, so
 * that reading a chapter again writes over what was read before.
 */
export function mergeWorldEvents(
  perAxis: ExtractionsByAxis,
  episodeId: string | undefined,
  within: StoryTimeWindow,
): MergedWrite[] {
  if (!episodeId) return [];
  const extractions = WORLD_AXES.flatMap((axis) => perAxis[axis] ?? []).filter(({ unread }) => !unread);
  const timeOf = ({ storyTime }: AxisExtraction) => Math.min(Math.max(storyTime, within.min), within.max);
  return [...groupByKey(extractions, timeOf)]
    .map(([storyTime, group]): MergedWrite => {
      const said = new Set(group.filter(({ patches }) => patches.length > 0).map((extraction) => extraction.storyTime));
      const patches = group.flatMap((extraction) => extraction.patches.map(({ grounding, ...patch }) => patch));
      const subjects = withReferredSubjects(mergeSubjects(group.flatMap((extraction) => extraction.subjects)), patches);
      return {
        sliceId: worldSliceId(episodeId, storyTime),
        episodeId,
        storyTime,
        ...([...said].some((time) => time !== storyTime) && { saidTimes: [...said] }),
        title: group.map(({ title }) => title).find(Boolean) ?? `storyTime ${storyTime}`,
        patches,
        subjects: subjects.map((subject) => ({ ...subject, firstSeenStoryTime: storyTime })),
      };
    })
    .filter(({ patches }) => patches.length > 0)
    .sort((one, other) => one.storyTime - other.storyTime);
}

export function worldSliceId(episodeId: string, storyTime: number): string {
  return `${episodeId}:${storyTime}`;
}

export function toWriteRequest(write: MergedWrite): WorldEventsRequest {
  const { sliceId, episodeId, storyTime, title, patches, subjects } = write;
  return { slice: { id: sliceId, episodeId, storyTime, title }, patches, subjects };
}

/** Of a subject that is only referred to nothing but the id is known. */
function withReferredSubjects(
  subjects: readonly ExtractedSubject[],
  patches: readonly WorldPatchInput[],
): ExtractedSubject[] {
  const all = new Map(subjects.map((subject) => [subject.id, subject]));
  for (const id of patches.flatMap(({ value }) => subjectsReferredTo(value))) {
    if (!all.has(id)) all.set(id, { id, type: "entity" });
  }
  return [...all.values()];
}
