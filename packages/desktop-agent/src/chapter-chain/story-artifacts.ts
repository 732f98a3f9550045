import {
  type EmotionCurve,
  type InfoReleaseMap,
  isRecord,
  type PromiseRegistry,
  type SceneGraph,
} from "@tessary/shared-contracts";

// A run carries its artifacts as unknown values. Their items were checked when the run's artifacts were put together;
// here only their outer shape is.

export function readSceneGraph(raw: unknown): SceneGraph | undefined {
  return isSceneGraph(raw) ? raw : undefined;
}

function isSceneGraph(raw: unknown): raw is SceneGraph {
  return isRecord(raw) && Array.isArray(raw.nodes);
}

export function isValidPromiseRegistry(raw: unknown): raw is PromiseRegistry {
  return isRecord(raw) && Array.isArray(raw.promises) && Array.isArray(raw.beats);
}

export function isValidInfoReleaseMap(raw: unknown): raw is InfoReleaseMap {
  return isRecord(raw) && Array.isArray(raw.entries);
}

export function isValidEmotionCurve(raw: unknown): raw is EmotionCurve {
  return isRecord(raw) && Array.isArray(raw.points);
}
