import { isSceneInEpisode } from "../scene-graph/scene-queries";
import type { SceneGraph } from "../scene-graph/scene-records";
import type { BriefReadiness, ChapterBrief } from "./chapter-brief";

/** What is missing at each rung, as the author and the leader read it. */
export const BRIEF_READINESS_GAP: Readonly<Record<Exclude<BriefReadiness, "ready">, string>> = {
  needs_plot: "场景结构为空（scene_graph 无任何场）——先用工作台或工具建场",
  needs_world_anchor: "缺少设定锚点（asset_cards / world_setting / creative_brief 均空）——先建设定",
  needs_world_context: "缺少 brief LLM 段（#1 目标/落点 goal 未填）——leader 需填本章意图",
  needs_chapter_brief: "本章 episode 在 scene_graph 中无匹配场——先为本章排出 scene",
};

/** The first rung that the brief does not reach. */
export function computeReadiness(
  brief: ChapterBrief,
  sceneGraph: SceneGraph | undefined,
  episodeId: string,
  settingsPresent: boolean,
): BriefReadiness {
  if (!sceneGraph || sceneGraph.nodes.length === 0) return "needs_plot";
  if (!settingsPresent) return "needs_world_anchor";
  if (!hasLlmSegments(brief)) return "needs_world_context";
  if (!episodeHasScenes(sceneGraph, episodeId)) return "needs_chapter_brief";
  return "ready";
}

/** Whether someone has said what the chapter is for. */
export function hasLlmSegments(brief: ChapterBrief): boolean {
  return Boolean(brief.goal?.trim());
}

export function episodeHasScenes(sceneGraph: SceneGraph | undefined, episodeId: string): boolean {
  return episodeId !== "" && Boolean(sceneGraph?.nodes.some((scene) => isSceneInEpisode(scene, episodeId)));
}
