import {
  type PatchFold,
  patchesBySubject,
  type ReducedState,
  startPatchFold,
  type WorldPatch,
} from "@tessary/shared-contracts";

/** Asked once for each state that a subject is met in. */
type TellState = (subjectId: string, state: ReducedState) => string;

export interface SubjectText {
  subjectId: string;
  text: string;
}

/** Of a scene's world, so many subjects are told. */
const SUBJECT_CAP = 8;

interface SubjectTimeline {
  subjectId: string;
  /** In the order of story time. */
  patches: readonly [WorldPatch, ...WorldPatch[]];
  applied: number;
  fold: PatchFold;
  /** As it was told last, until it changes. */
  text?: string;
}

export interface WorldWalk {
  /** Whether anything is known of the world by then. */
  isKnownAt(storyTime: number): boolean;
  /** The subjects of the scene first, then those that the story has known longest. None when nothing is known. */
  describeAt(storyTime: number, sceneSubjectIds: readonly string[]): SubjectText[];
}

/** Walks once through the world's history: each question must be about the same story time as the one before, or later. */
export function walkThroughWorld(patches: readonly WorldPatch[], tellState: TellState): WorldWalk {
  const inOrder = patches.toSorted((one, other) => one.storyTime - other.storyTime);
  const timelines: SubjectTimeline[] = [...patchesBySubject(inOrder)].map(([subjectId, own]) => ({
    subjectId,
    patches: own,
    applied: 0,
    fold: startPatchFold({}),
  }));
  const bySubject = new Map(timelines.map((timeline) => [timeline.subjectId, timeline]));

  function* knownAt(storyTime: number, firstIds: readonly string[] = []): Generator<SubjectTimeline> {
    const first = new Set(firstIds.flatMap((id) => bySubject.get(id) ?? []));
    for (const timeline of first) if (hasStateAt(timeline, storyTime)) yield timeline;
    for (const timeline of timelines) {
      if (timeline.patches[0].storyTime > storyTime) return;
      if (!first.has(timeline) && hasStateAt(timeline, storyTime)) yield timeline;
    }
  }

  return {
    isKnownAt: (storyTime) => !knownAt(storyTime).next().done,
    describeAt(storyTime, sceneSubjectIds) {
      const told: SubjectText[] = [];
      for (const timeline of knownAt(storyTime, sceneSubjectIds)) {
        const { subjectId, fold } = timeline;
        timeline.text ??= tellState(subjectId, fold.state);
        told.push({ subjectId, text: timeline.text });
        if (told.length === SUBJECT_CAP) break;
      }
      return told;
    },
  };
}

function hasStateAt(timeline: SubjectTimeline, storyTime: number): boolean {
  const { patches, applied, fold } = timeline;
  let until = applied;
  while ((patches[until]?.storyTime ?? Number.POSITIVE_INFINITY) <= storyTime) until++;
  if (until > applied) {
    fold.apply(patches.slice(applied, until));
    timeline.applied = until;
    timeline.text = undefined;
  }
  return Object.keys(fold.state).length > 0;
}
