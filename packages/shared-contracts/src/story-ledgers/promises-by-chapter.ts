import { chaptersByEpisode, type EpisodesAndChapters } from "../chapter-files/episode-chapters";
import { groupByKey } from "../record-rules/keyed-list";
import type { SceneGraph, SceneNode } from "../scene-graph/scene-records";
import { derivePromiseStage, resolvePromiseFulfillment } from "./promise-progress";
import type { PromiseBeat, PromiseDerivedStage, PromiseEntry, PromiseRegistry, PromiseStatus } from "./promise-records";

/** Where the episodes and scenes of a book stand. */
export interface BookPlaces {
  indexById: ReadonlyMap<string, number>;
  sceneById: ReadonlyMap<string, Pick<SceneNode, "episodeId" | "presentationSpans">>;
}

/** What the story owes its reader after a chapter, whatever is planned for later ones. */
export interface PromiseStanding {
  promise: PromiseEntry;
  status: PromiseStatus;
  stage: PromiseDerivedStage;
  /** Those that count by then. */
  beats: PromiseBeat[];
  /** Open, and planted by then. One without any beat is owed from the beginning. */
  isOwed: boolean;
  /** Still owed although its episode is over. */
  isOverdue: boolean;
}

export function bookPlaces(
  episodes: readonly { id: string; index: number }[],
  scenes: readonly SceneNode[] = [],
): BookPlaces {
  return {
    indexById: new Map(episodes.map(({ id, index }) => [id, index])),
    sceneById: new Map(scenes.map((scene) => [scene.id, scene])),
  };
}

/**
 * Overdue promises first, then those that the story has left alone for longest, and last those that it has never told of.
 * Without an index everything counts as told, since nobody knows what comes later.
 */
export function promisesAfter(
  { promises, beats }: Pick<PromiseRegistry, "promises" | "beats">,
  places: BookPlaces,
  episodeIndex = Number.POSITIVE_INFINITY,
): PromiseStanding[] {
  const placed = beats.map((beat) => ({ beat, index: firstIndexOf(beat, places) }));
  const placedByPromise = groupByKey(placed, ({ beat }) => beat.promiseId);
  const standings = promises.map((promise) => {
    const own = placedByPromise.get(promise.id) ?? [];
    const told = own.filter(({ index }) => index <= episodeIndex);
    const planned = own.filter(({ index }) => index > episodeIndex && index !== UNPLACED);
    const toldBeats = told.map(({ beat }) => beat);
    const status = resolvePromiseFulfillment(withoutPlannedPayoff(promise, planned), toldBeats);
    const isOwed = status === "open" && (told.length > 0 || planned.length === 0);
    const deadline = places.indexById.get(promise.deadlineEpisodeId ?? "") ?? UNPLACED;
    const standing: PromiseStanding = {
      promise,
      status,
      stage: derivePromiseStage(promise, toldBeats),
      beats: toldBeats,
      isOwed,
      isOverdue: isOwed && deadline < episodeIndex && episodeIndex !== UNPLACED,
    };
    const toldAt = told.map(({ index }) => index).filter((index) => index !== UNPLACED);
    return { standing, lastTold: toldAt.length > 0 ? Math.max(...toldAt) : Number.MAX_SAFE_INTEGER };
  });
  return standings
    .sort(
      (one, other) =>
        Number(other.standing.isOverdue) - Number(one.standing.isOverdue) || one.lastTold - other.lastTold,
    )
    .map(({ standing }) => standing);
}

/** After the last chapter that is written. */
export function promisesNow(
  registry: Pick<PromiseRegistry, "promises" | "beats">,
  document: EpisodesAndChapters & { scene_graph?: Pick<SceneGraph, "nodes"> | null },
): PromiseStanding[] {
  const { episode_outlines, scene_graph } = document;
  const places = bookPlaces(episode_outlines ?? [], scene_graph?.nodes);
  const written = [...chaptersByEpisode(document).keys()].map((id) => places.indexById.get(id) ?? -1);
  return promisesAfter(registry, places, episode_outlines?.length ? Math.max(-1, ...written) : undefined);
}

/** Its infinity keeps a beat that belongs to no episode out of every chapter. */
const UNPLACED = Number.POSITIVE_INFINITY;

/** The stored status of an older promise counts, but not where only a payoff to come has set it. */
function withoutPlannedPayoff(promise: PromiseEntry, planned: readonly { beat: PromiseBeat }[]): PromiseEntry {
  const isSetByPlan = promise.autoFulfill && promise.status === "fulfilled" && planned.some(isPayoff);
  return isSetByPlan ? { ...promise, status: "open" } : promise;
}

const isPayoff = ({ beat }: { beat: PromiseBeat }) => beat.kind === "payoff";

export interface ChapterPlace {
  episodeId: string;
  /** Null for a chapter without a place in the outline. */
  episodeIndex: number | null;
  nextEpisodeId: string | null;
}

/** The beats of promises as they lie around a chapter. */
export function beatsAround(
  beats: readonly PromiseBeat[],
  places: BookPlaces,
  { episodeId, episodeIndex, nextEpisodeId }: ChapterPlace,
) {
  const last = episodeIndex ?? -Infinity;
  return {
    chapterBeats: beats.filter((beat) => episodesOf(beat, places).includes(episodeId)),
    beatsNextEpisode: beats.filter(
      (beat) => nextEpisodeId !== null && episodesOf(beat, places).includes(nextEpisodeId),
    ),
    beatsBefore: beats.filter((beat) => firstIndexOf(beat, places) < last),
  };
}

function firstIndexOf(beat: PromiseBeat, places: BookPlaces): number {
  return Math.min(...episodesOf(beat, places).map((id) => places.indexById.get(id) ?? UNPLACED));
}

/** A beat counts for its own episode, and for each in which its scene is told. */
function episodesOf({ episodeId, sceneRef }: PromiseBeat, { sceneById }: BookPlaces): string[] {
  const scene = sceneById.get(sceneRef);
  const told = scene?.presentationSpans?.map((span) => span.episodeId) ?? [];
  return [episodeId, scene?.episodeId, ...told].filter((id) => id !== undefined);
}
