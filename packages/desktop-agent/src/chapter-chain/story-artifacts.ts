import {
  type EmotionCurve,
  type InfoReleaseMap,
  isRecord,
  type PromiseRegistry,
  type SceneGraph,
  scenesForPrompt,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { resolveEpisodeId } from "./artifact-keys";

// A run carries its artifacts as unknown values. Their items were checked when the run's artifacts were put together;
// here only their outer shape is.

export function readSceneGraph(raw: unknown): SceneGraph | undefined {
  return isSceneGraph(raw) ? raw : undefined;
}

/** The scenes of the run's chapter, as agents read them. */
export function chapterScenesForPrompt({ scene_graph, asset_cards, chapter_brief_input }: RunSnapshot["artifacts"]) {
  const scenes = scenesOfEpisode(readSceneGraph(scene_graph), resolveEpisodeId(chapter_brief_input));
  return scenesForPrompt(scenes, asset_cards);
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
