import { type AppearanceGapStat, detectArcStagnation, type StalledArc } from "@tessary/shared-contracts";
import { resolveEpisodeIndex } from "../episode-order";
import { readSceneGraph } from "../story-artifacts";
import { fetchAppearanceGapStatsViaTools, resolveAnchorStoryTime } from "./appearance-reads";
import { fetchExistingArcBeats } from "./arc-reads";

export const AMMO_INTERVAL_CAP = 12;
/** In story time. */
export const AMMO_INTERVAL_MIN_GAP = 1;

/** What the story may be neglecting: facts counted by code, as material for suggestions. */
export interface ResearchAmmo {
  intervals: AppearanceGapStat[];
  stagnantArcs: StalledArc[];
  /** Which of the facts could not be had. */
  degradedReasons: string[];
}

/** Never throws. */
export async function fetchAmmoViaTools(
  projectPath: string,
  { sceneGraph, episodeOutlines, episodeId }: { sceneGraph?: unknown; episodeOutlines?: unknown; episodeId?: string },
): Promise<ResearchAmmo> {
  const ammo: ResearchAmmo = { intervals: [], stagnantArcs: [], degradedReasons: [] };
  const anchor = resolveAnchorStoryTime(readSceneGraph(sceneGraph), episodeId);
  if (anchor === undefined) {
    ammo.degradedReasons.push("本章开场 storyTime 无法解析（scene_graph 缺或本章无场）");
  } else {
    const options = { cap: AMMO_INTERVAL_CAP, minGap: AMMO_INTERVAL_MIN_GAP };
    const { stats, degradedReasons } = await fetchAppearanceGapStatsViaTools(projectPath, anchor, options);
    ammo.intervals = stats;
    ammo.degradedReasons.push(...degradedReasons);
  }

  const beats = await fetchExistingArcBeats(projectPath);
  const episodeIndex = resolveEpisodeIndex(episodeOutlines, episodeId);
  if (!beats) ammo.degradedReasons.push("弧节拍查询不可用");
  else if (episodeIndex === undefined) {
    ammo.degradedReasons.push("本章 episodeIndex 无法解析（episode_outlines 缺或不含本章）");
  } else {
    ammo.stagnantArcs = detectArcStagnation(beats, episodeIndex);
  }
  return ammo;
}
