import {
  type BriefPlotPoint,
  givenFields,
  type SceneGraph,
  type SceneNode,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import { indexByEpisodeId } from "../episode-order";
import type { CastStates } from "./cast-states";

/** Where the cast stands before the chapter's scenes. Scenes of one time share a state. */
export type StatesByStoryTime = ReadonlyMap<number, CastStates>;

const AS_BEFORE = "同上一场";

/** A scene that is published across several chapters does not begin or end in each of them. */
type Continuity = "本章内" | "从前章续入" | "续到后章" | "跨章场";

/** The scenes that the chapter stages, in the order of the scene graph. */
export function compilePlotPoints(
  sceneGraph: SceneGraph | undefined,
  episodeId: string | undefined,
  episodeOutlines: unknown,
  states: StatesByStoryTime = new Map(),
): BriefPlotPoint[] {
  if (!episodeId) return [];
  const indexes = indexByEpisodeId(episodeOutlines);
  let stateBefore = "";
  return scenesOfEpisode(sceneGraph, episodeId).map((scene) => {
    const state = states.get(scene.storyTime);
    const subjects = JSON.stringify(state?.subjects ?? []);
    const isAsBefore = state !== undefined && subjects === stateBefore;
    stateBefore = subjects;
    return givenFields({
      sceneId: scene.id,
      continuity: deriveContinuity(scene, episodeId, indexes.get(episodeId), indexes),
      stateAtT: isAsBefore ? AS_BEFORE : state,
    });
  });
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

/** Each once, in the order of the scenes. */
export function collectChapterStoryTimes(sceneGraph: SceneGraph | undefined, episodeId: string | undefined): number[] {
  return [...new Set(scenesOfEpisode(sceneGraph, episodeId).map(({ storyTime }) => storyTime))];
}

export function collectChapterSceneIds(sceneGraph: SceneGraph | undefined, episodeId: string | undefined): Set<string> {
  return new Set(scenesOfEpisode(sceneGraph, episodeId).map(({ id }) => id));
}
