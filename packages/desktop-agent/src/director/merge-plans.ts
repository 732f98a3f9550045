import {
  type DirectorInfoReleaseEntry,
  type EmotionCurve,
  type EmotionPoint,
  type InfoReleaseMap,
  putByKey,
} from "@tessary/shared-contracts";

/** The author's own words on a scene stay; only how the scene is steered changes. */
export function mergeDirectorEntries(
  map: InfoReleaseMap,
  parsed: readonly DirectorInfoReleaseEntry[],
  episodeId: string,
): InfoReleaseMap {
  if (parsed.length === 0) return map;
  const entries = [...map.entries];
  for (const { sceneRef, directive } of parsed) {
    const at = entries.findIndex((entry) => entry.sceneRef === sceneRef);
    const planned = entries[at];
    if (planned) entries[at] = { ...planned, directive };
    else entries.push({ id: `director:${sceneRef}`, sceneRef, episodeId, directive });
  }
  return { ...map, entries };
}

/** A point replaces the scene's old one whole. */
export function mergeDirectorEmotionPoints(curve: EmotionCurve, parsed: readonly EmotionPoint[]): EmotionCurve {
  if (parsed.length === 0) return curve;
  return {
    ...curve,
    points: parsed.reduce((points, point) => putByKey(points, point, ({ refId }) => refId), curve.points),
  };
}
