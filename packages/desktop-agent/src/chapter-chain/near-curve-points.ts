import { isSceneInEpisode, recordsIn } from "@tessary/shared-contracts";
import { readSceneGraph } from "./story-artifacts";

type Curve = Readonly<Record<string, unknown>>;

interface Episode {
  id: string;
  /** Missing for one that was never planned. */
  index?: number;
}

/** A pacing or emotion curve with those points alone that stand for one of the episodes, its chapter or its scenes. */
export function curveNear(curve: Curve, episodes: readonly Episode[], sceneGraph: unknown): Curve {
  // A whole act is near everything in it, and a story has few.
  if (curve.unit === "act") return curve;
  const scenes = readSceneGraph(sceneGraph)?.nodes ?? [];
  const nearScenes = scenes.filter((scene) => episodes.some(({ id }) => isSceneInEpisode(scene, id)));
  const near = new Set<unknown>([...episodes, ...nearScenes].map(({ id }) => id));
  // Nobody here knows the chapters' ids, but they begin with the chapter's number, counted from 1: "第012章-渡口".
  const isNearChapter = (refId: unknown) => {
    const number = curve.unit === "chapter" && /\d+/.exec(String(refId))?.[0];
    return !!number && episodes.some(({ index }) => index === Number(number) - 1);
  };
  return { ...curve, points: recordsIn(curve.points).filter(({ refId }) => near.has(refId) || isNearChapter(refId)) };
}
