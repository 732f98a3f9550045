/*
 * Gathers who has been away and which arcs stand still when a chapter opens. The two halves are
 * independent: absences need the earliest story time among the chapter's scenes, arcs need the
 * chapter's place in the outlines. A half that lacks its input leaves its list empty and adds a
 * reason, so callers should read an empty list together with degradedReasons.
 */
import {
  type AppearanceGapStat,
  cardNames,
  detectArcStagnation,
  givenFields,
  type StalledArc,
} from "@tessary/shared-contracts";
import { readChapterLabels } from "../../tools/chapter-labels";
import { indexByEpisodeId, resolveEpisodeIndex } from "../episode-order";
import { readSceneGraph } from "../story-artifacts";
import type { VerifierInput } from "../writer/research-chapter";
import { fetchAppearanceGapStatsViaTools, resolveAnchorStoryTime } from "./appearance-reads";
import { fetchExistingArcBeats } from "./arc-reads";

export const AMMO_INTERVAL_CAP = 12;
/** In story time. */
export const AMMO_INTERVAL_MIN_GAP = 1;

/** What the story may be neglecting: facts counted by code, as material for suggestions. */
export interface ResearchAmmo {
  intervals: (AppearanceGapStat & Away)[];
  stagnantArcs: (StalledArc & { name?: string })[];
  /** Which of the facts could not be had. */
  degradedReasons: string[];
}

interface Away {
  name?: string;
  /** The chapter in which it was seen last, and how many chapters ago that was. */
  lastChapter?: string;
  chaptersAway?: number;
}

/** Never throws. */
export async function fetchAmmoViaTools(
  projectPath: string,
  { sceneGraph, episodeOutlines, assetCards, episodeId }: Partial<Omit<VerifierInput, "brief" | "chapterBrief">>,
): Promise<ResearchAmmo> {
  const ammo: ResearchAmmo = { intervals: [], stagnantArcs: [], degradedReasons: [] };
  const names = cardNames(assetCards);
  const indexes = indexByEpisodeId(episodeOutlines);
  const episodeIndex = resolveEpisodeIndex(episodeOutlines, episodeId);
  const anchor = resolveAnchorStoryTime(readSceneGraph(sceneGraph), episodeId);
  // Compared with undefined because 0 is a valid opening time.
  if (anchor === undefined) {
    ammo.degradedReasons.push("本章开场 storyTime 无法解析（scene_graph 缺或本章无场）");
  } else {
    const { stats, degradedReasons } = await fetchAppearanceGapStatsViaTools(projectPath, anchor, {
      cap: AMMO_INTERVAL_CAP,
      minGap: AMMO_INTERVAL_MIN_GAP,
      assetCards,
      episodeOutlines,
      episodeId,
    });
    const labels = await readChapterLabels(projectPath);
    ammo.intervals = stats.map((stat) => {
      const lastIndex = indexes.get(stat.lastEpisodeId ?? "");
      // Somebody known only from world patches may have no chapter; both chapter fields are then
      // left out. With lastIndex 3 and episodeIndex 5, the fallback label is 第4章 and chaptersAway
      // is 2.
      const isPlaced = lastIndex !== undefined && episodeIndex !== undefined;
      return givenFields({
        ...stat,
        name: names.get(stat.entryId),
        ...(isPlaced && {
          lastChapter: labels.get(stat.lastEpisodeId ?? "") ?? `第${lastIndex + 1}章`,
          chaptersAway: episodeIndex - lastIndex,
        }),
      });
    });
    ammo.degradedReasons.push(...degradedReasons);
  }

  const beats = await fetchExistingArcBeats(projectPath);
  // Only undefined means a failed read; an empty list of beats is a valid answer.
  if (!beats) ammo.degradedReasons.push("弧节拍查询不可用");
  else if (episodeIndex === undefined) {
    ammo.degradedReasons.push("本章 episodeIndex 无法解析（episode_outlines 缺或不含本章）");
  } else {
    const lines = new Map(readSceneGraph(sceneGraph)?.lines?.map(({ id, name }) => [id, name]));
    // An arcRef is looked up as a scene graph line first, then as a card without its prefix:
    // growth:贺四 finds the card 贺四.
    ammo.stagnantArcs = detectArcStagnation(beats, episodeIndex).map((arc) =>
      givenFields({ ...arc, name: lines.get(arc.arcRef) ?? names.get(arc.arcRef.replace(/^growth:/, "")) }),
    );
  }
  return ammo;
}
