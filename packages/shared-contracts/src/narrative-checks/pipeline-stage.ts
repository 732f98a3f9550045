import { isFilledText, isRecord, listOf, recordsIn, trimmed } from "../text/record";
import { findArcCoverageGaps } from "./arc-coverage";

/** The parts of a project as they were stored, unchecked. */
export interface PipelineStageInput {
  metaName?: unknown;
  /** The author's inspiration. A new project has its own name here. */
  rawRequirement?: unknown;
  assetCards?: unknown;
  worldSetting?: unknown;
  outlinePhases?: unknown;
  sceneNodes?: unknown;
  growthCurveRaw?: unknown;
  episodeOutlines?: unknown;
  creativePreferences?: unknown;
  /** Prompts would get settings: the project's setting prefix is not empty. */
  settingsPresent?: boolean;
}

/** How far the author has come. It steers the conversation; whether a chapter may be written is judged elsewhere. */
export interface PipelineStageFacts {
  /** Nothing is there yet. */
  coldStart: boolean;
  hasInspirationRecorded: boolean;
  characterCardCount: number;
  /** Cards of every other type. */
  worldEntryCount: number;
  hasWorldSetting: boolean;
  outlinePhaseCount: number;
  sceneNodeCount: number;
  growthCurveCount: number;
  episodeCount: number;
  writeReadyLikely: boolean;
  preferencesSet: boolean;
}

export function computePipelineStage(input: PipelineStageInput): PipelineStageFacts {
  const inspiration = trimmed(input.rawRequirement);
  const cards = countAssetCards(input.assetCards);
  const stations = {
    hasInspirationRecorded: inspiration !== "" && inspiration !== trimmed(input.metaName),
    characterCardCount: cards.character,
    worldEntryCount: cards.world,
    hasWorldSetting: worldSettingHasContent(input.worldSetting),
    outlinePhaseCount: recordsIn(input.outlinePhases).length,
    sceneNodeCount: recordsIn(input.sceneNodes).length,
    growthCurveCount: findArcCoverageGaps(input.growthCurveRaw, []).totalCurves,
    episodeCount: listOf(input.episodeOutlines).length,
  };
  return {
    coldStart: !Object.values(stations).some(Boolean),
    ...stations,
    writeReadyLikely: stations.sceneNodeCount > 0 && stations.episodeCount > 0 && input.settingsPresent === true,
    preferencesSet: preferencesIndicateSet(input.creativePreferences),
  };
}

export function countAssetCards(cards: unknown): { character: number; world: number } {
  const types = recordsIn(cards).map((card) => card.type);
  const typed = types.filter(isFilledText).length;
  const character = types.filter((type) => type === "character").length;
  return { character, world: typed - character };
}

/** Nested records do not count: they are there from the start. */
export function worldSettingHasContent(worldSetting: unknown): boolean {
  return (
    isRecord(worldSetting) &&
    Object.values(worldSetting).some((value) => trimmed(value) !== "" || listOf(value).length > 0)
  );
}

/** Whether the author has said how they like to work. If not, they have not been asked. */
export function preferencesIndicateSet(preferences: unknown): boolean {
  if (!isRecord(preferences)) return false;
  const { outline_depth, arc_timing, world_depth, character_depth, note } = preferences;
  return [outline_depth, arc_timing, world_depth, character_depth].some(isFilledText) || trimmed(note) !== "";
}
