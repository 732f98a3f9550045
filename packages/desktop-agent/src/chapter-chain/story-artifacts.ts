import {
  type EmotionCurve,
  type EpisodeOutline,
  type InfoReleaseMap,
  isFilledText,
  isRecord,
  type PromiseRegistry,
  recordsIn,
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

/** How its characters change stands in the brief. */
const TOLD_OF_EPISODE = [
  "purpose",
  "summary",
  "core_event",
  "emotional_beats",
  "pacing_beats",
  "foreshadowing",
  "payoffs",
  "hook",
] as const satisfies readonly (keyof EpisodeOutline)[];

/** What the author has planned for the run's chapter beside its scenes, as JSON; empty without a plan. */
export function episodePlanForPrompt({ episode_outlines, chapter_brief_input }: RunSnapshot["artifacts"]): string {
  const episodeId = resolveEpisodeId(chapter_brief_input);
  const outline = recordsIn(episode_outlines).find(({ id }) => id === episodeId);
  const told = TOLD_OF_EPISODE.flatMap((field) => {
    const value = outline?.[field];
    return isFilledText(value) || (Array.isArray(value) && value.length > 0) ? [[field, value]] : [];
  });
  return told.length > 0 ? JSON.stringify(Object.fromEntries(told)) : "";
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
