import { setImmediate as nextTurn } from "node:timers/promises";
import {
  assembleChapterStateSummary,
  beatsAround,
  bookPlaces,
  CHECKPOINT_MIN_PATCH_DELTA,
  type ChapterStateSummary,
  type PromiseRegistry,
  promisesAfter,
  type SceneNode,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { WorldCheckpointInput } from "../world-state/checkpoints";
import type { WorldStore } from "../world-state/world-store";
import { type PlacedSlice, readStoryActivity } from "./story-activity";

/** Subjects that changed in the chapter or in so many before it are still on stage. */
const ACTIVE_CHAPTERS_BEFORE = 2;

export interface MaterializeNeeds {
  worldStore: WorldStore;
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  log: Logger;
}

interface MaterializedSummary {
  summary: ChapterStateSummary;
  tokenEstimate: number;
  /** World states kept on the way, from which later folds start. */
  checkpointCount: number;
}

/** Writes down where the story stands at the end of an episode. A long story is read in turns of the event loop. */
export async function materializeChapterSummaryCore(
  needs: MaterializeNeeds,
  projectId: string,
  projectDir: string,
  episodeId: string,
): Promise<MaterializedSummary> {
  const { worldStore } = needs;
  const { outlines, promises, scenes } = await readChapterProjectSources(needs, projectDir);
  const writesBefore = worldStore.countWorldWrites();
  const places = bookPlaces(outlines, scenes);
  const { indexById } = places;
  worldStore.backfillWorldSliceEpisodeIds(projectId, indexById);
  // A story without any change has none, and 0 would say that the summary has been overtaken.
  const patchRowidHigh = Math.max(1, worldStore.getWorldPatchRowidHigh(projectId));
  await nextTurn();

  const episodeIndex = indexById.get(episodeId) ?? null;
  const nextEpisodeId = outlines.find(({ index }) => episodeIndex !== null && index === episodeIndex + 1)?.id ?? null;
  const ownSlices = worldStore
    .listWorldSlices(projectId, { episodeId, withPatches: true })
    // Those that an earlier reading has left at another story time are empty.
    .filter((slice) => slice.episodeId === episodeId && slice.patches?.length);
  const storyTimeStart = ownSlices[0]?.storyTime ?? null;
  const storyTimeEnd = ownSlices.at(-1)?.storyTime ?? null;
  const chapterPatches = ownSlices.flatMap(({ patches = [] }) => patches);

  const placedSlices = worldStore
    .listWorldSlices(projectId)
    .map((slice) => ({ ...slice, episodeIndex: indexById.get(slice.episodeId ?? "") }));
  const slices = placedSlices.filter((slice) => isToldBy(slice, episodeIndex, storyTimeEnd));
  const subjects = worldStore.listWorldSubjects(projectId);
  const subjectIds = subjects.map(({ id }) => id);
  const activities = await readStoryActivity(worldStore, projectId, subjectIds, slices);
  const touched = new Set(chapterPatches.map(({ subjectId }) => subjectId));
  const isActive = (subjectId: string) => {
    const last = activities.get(subjectId)?.lastEpisodeIndex ?? null;
    return episodeIndex === null
      ? touched.has(subjectId)
      : last !== null && last >= episodeIndex - ACTIVE_CHAPTERS_BEFORE;
  };
  const end = storyTimeEnd ?? slices.at(-1)?.storyTime;
  const nextIndex = (episodeIndex ?? Number.POSITIVE_INFINITY) + 1;
  const isHourToldOn = placedSlices.some((slice) => slice.storyTime === end && (slice.episodeIndex ?? 0) >= nextIndex);
  const folded = await foldSubjects(needs, projectId, subjectIds.filter(isActive), touched, {
    // A chapter of which nothing is known ends where the story stood before it.
    storyTimeEnd: end,
    before: isHourToldOn ? nextIndex : undefined,
  });
  // What was read in earlier turns may hold no more, and nobody would notice once it is stored.
  if (worldStore.countWorldWrites() !== writesBefore) {
    return materializeChapterSummaryCore(needs, projectId, projectDir, episodeId);
  }

  const { summary, tokenEstimate } = assembleChapterStateSummary({
    episodeId,
    episodeIndex,
    storyTimeStart,
    storyTimeEnd,
    subjects: subjects.map(({ id, ...subject }) => ({
      ...subject,
      subjectId: id,
      lastActiveEpisodeIndex: activities.get(id)?.lastEpisodeIndex ?? null,
      lastChangedEpisodeId: activities.get(id)?.lastEpisodeId,
      endState: folded.states.get(id),
    })),
    chapterPatches,
    promises: promises && promisesAfter(promises, places, episodeIndex ?? undefined),
    ...beatsAround(promises?.beats ?? [], places, { episodeId, episodeIndex, nextEpisodeId }),
    nextEpisodeId,
  });
  worldStore.upsertChapterSummaryWithCheckpoints(
    projectId,
    {
      episodeId,
      episodeIndex,
      storyTimeEnd,
      summary,
      tokenEstimate,
      truncated: summary.truncated,
      patchRowidHigh,
    },
    folded.checkpoints,
  );
  return { summary, tokenEstimate, checkpointCount: folded.newCheckpoints + folded.checkpoints.length };
}

interface ChapterProjectSources {
  outlines: readonly { id: string; index: number }[];
  /** Null without a registry, which is not the same as an empty one. */
  promises: PromiseRegistry | null;
  scenes: readonly SceneNode[];
}

/** Nothing of it when the document cannot be read: the summary then says what it lacks. */
async function readChapterProjectSources(
  { projectDocuments, log }: Pick<MaterializeNeeds, "projectDocuments" | "log">,
  projectDir: string,
): Promise<ChapterProjectSources> {
  try {
    await projectDocuments.readAhead(projectDir);
    const { episode_outlines, promise_registry, scene_graph } = projectDocuments.loadProject(projectDir) ?? {};
    return {
      outlines: episode_outlines ?? [],
      promises: promise_registry ?? null,
      scenes: scene_graph?.nodes ?? [],
    };
  } catch (err) {
    log.warn({ err, projectDir }, "materialize_chapter_summary: loadProject threw");
    return { outlines: [], promises: null, scenes: [] };
  }
}

/** Later chapters do not count. Of slices without a place in the outline, those up to the chapter's end do. */
function isToldBy(slice: PlacedSlice, episodeIndex: number | null, storyTimeEnd: number | null): boolean {
  if (episodeIndex === null) return true;
  if (slice.episodeIndex !== undefined) return slice.episodeIndex <= episodeIndex;
  return storyTimeEnd !== null && slice.storyTime <= storyTimeEnd;
}

interface ChapterEnd {
  /** Missing for the latest state. */
  storyTimeEnd?: number;
  /** The place of the next chapter, where later ones tell of the same hour. */
  before?: number;
}

/** Where the subjects stand at the end of a chapter. */
async function foldSubjects(
  { worldStore }: Pick<MaterializeNeeds, "worldStore">,
  projectId: string,
  subjectIds: readonly string[],
  touched: ReadonlySet<string>,
  { storyTimeEnd, before }: ChapterEnd,
) {
  const states = new Map<string, WorldCheckpointInput["state"]>();
  const checkpoints: WorldCheckpointInput[] = [];
  let newCheckpoints = 0;
  for (const subjectId of subjectIds) {
    // A hero's thousands of changes alone take some 20 ms.
    await nextTurn();
    if (storyTimeEnd !== undefined && before !== undefined) {
      const place = { storyTime: storyTimeEnd, episodeIndex: before };
      states.set(subjectId, worldStore.reduceWorldSubjectBefore(projectId, subjectId, place).state);
      continue;
    }
    const fold = worldStore.reduceWorldSubjectCheckpointed(projectId, subjectId, storyTimeEnd);
    const { state, issueCount, patchesFolded } = fold;
    states.set(subjectId, state);
    if (!fold.checkpointHit) {
      if (patchesFolded > 0) newCheckpoints++;
    } else if (storyTimeEnd !== undefined && touched.has(subjectId) && patchesFolded >= CHECKPOINT_MIN_PATCH_DELTA) {
      checkpoints.push({
        subjectId,
        atStoryTime: storyTimeEnd,
        state,
        issueCount,
        patchRowidHigh: worldStore.getWorldPatchRowidHigh(projectId, subjectId, storyTimeEnd),
        patchCountFolded: fold.hitPatchCountFolded + patchesFolded,
      });
    }
  }
  return { states, checkpoints, newCheckpoints };
}
