import {
  type BriefPlotPoint,
  givenFields,
  type SceneGraph,
  type SceneNode,
  scenesOfEpisode,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
import { indexByEpisodeId } from "../episode-order";

/** The world at the story times of the chapter's scenes. Scenes of one time share a snapshot. */
export type SnapshotByStoryTime = ReadonlyMap<number, WorldStateSnapshot>;

/** A scene that is published across several chapters does not begin or end in each of them. */
type Continuity = "本章内" | "从前章续入" | "续到后章" | "跨章场";

/** The scenes that the chapter stages, in the order of the scene graph. */
export function compilePlotPoints(
  sceneGraph: SceneGraph | undefined,
  episodeId: string | undefined,
  episodeOutlines: unknown,
  snapshots?: SnapshotByStoryTime,
): BriefPlotPoint[] {
  if (!episodeId) return [];
  const indexes = indexByEpisodeId(episodeOutlines);
  return scenesOfEpisode(sceneGraph, episodeId).map((scene) =>
    givenFields({
      sceneId: scene.id,
      continuity: deriveContinuity(scene, episodeId, indexes.get(episodeId), indexes),
      stateAtT: compileSceneStateAtT(scene, snapshots),
    }),
  );
}

/** Undefined where the chapter's own place in the story is unknown. */
export function deriveContinuity(
  scene: Pick<SceneNode, "presentationSpans">,
  episodeId: string,
  episodeIndex: number | undefined,
  indexes: ReadonlyMap<string, number>,
): Continuity | undefined {
  const others = (scene.presentationSpans ?? []).filter((span) => span.episodeId !== episodeId);
  if (others.length === 0) return "本章内";
  if (episodeIndex === undefined) return undefined;
  const otherIndexes = others.map((span) => indexes.get(span.episodeId)).filter((index) => index !== undefined);
  const comesFromBefore = otherIndexes.some((index) => index < episodeIndex);
  const goesOn = otherIndexes.some((index) => index > episodeIndex);
  if (comesFromBefore) return goesOn ? "跨章场" : "从前章续入";
  return goesOn ? "续到后章" : "本章内";
}

export function compileSceneStateAtT(
  scene: Pick<SceneNode, "storyTime">,
  snapshots: SnapshotByStoryTime | undefined,
): WorldStateSnapshot | undefined {
  const snapshot = snapshots?.get(scene.storyTime);
  return snapshot?.subjects.length ? snapshot : undefined;
}

/** Each once, in the order of the scenes. */
export function collectChapterStoryTimes(sceneGraph: SceneGraph | undefined, episodeId: string | undefined): number[] {
  return [...new Set(scenesOfEpisode(sceneGraph, episodeId).map(({ storyTime }) => storyTime))];
}

export function collectChapterSceneIds(sceneGraph: SceneGraph | undefined, episodeId: string | undefined): Set<string> {
  return new Set(scenesOfEpisode(sceneGraph, episodeId).map(({ id }) => id));
}
