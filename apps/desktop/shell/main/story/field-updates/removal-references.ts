/*
 * Finds what in the scene graph, the promise registry and the growth curves still refers to an
 * episode, and words the warning for its removal. It reads the document and changes nothing; the
 * warning informs and does not refuse the removal.
 */
import { formatIdList, isSceneInEpisode, type ProjectDocument } from "@tessary/shared-contracts";

export interface EpisodeRemovalWarning {
  episodeId: string;
  references: string[];
}

const MOST_NAMED = 5;

/** What of the plan still points at an episode, one text for each field. */
export function collectEpisodeRemovalReferences(document: ProjectDocument, episodeId: string): string[] {
  const { scene_graph, promise_registry, growth_curve } = document;
  const scenes = (scene_graph?.nodes ?? []).filter((scene) => isSceneInEpisode(scene, episodeId));
  const beats = (promise_registry?.beats ?? []).filter((beat) => beat.episodeId === episodeId);
  const curves = (growth_curve ?? []).filter((curve) =>
    curve.turning_points.some((point) => point.linked_episode_ids.includes(episodeId)),
  );
  // Sets count each id once: three beats of one promise are one promise, and so are several curves
  // of one character.
  const found: [ids: Set<string>, field: string, unit: string][] = [
    [new Set(scenes.map(({ id }) => id)), "scene_graph", "场"],
    [new Set(beats.map(({ promiseId }) => promiseId)), "promise_registry 节拍", "条 Promise"],
    [new Set(curves.map(({ character_id }) => character_id)), "growth_curve 转折点", "个角色"],
  ];
  // The size is taken from the full set, so the number stays right however few ids the limit of 5
  // lets through.
  return found
    .filter(([ids]) => ids.size > 0)
    .map(([ids, field, unit]) => `${field} ${ids.size} ${unit}（${formatIdList([...ids], MOST_NAMED, "个")}）`);
}

export function formatEpisodeRemovalWarnings(warnings: readonly EpisodeRemovalWarning[]): string {
  if (warnings.length === 0) return "";
  const named = warnings.map(({ episodeId, references }) => `${episodeId}（${references.join("；")}）`);
  return `\n⚠ 集删除引用警告（透传不拒）：${formatIdList(named, MOST_NAMED, "集")} 仍有下游引用，删除后这些引用将悬空——scene_graph 场的 episodeId/presentationSpans、promise_registry 节拍、growth_curve 转折点 linked_episode_ids 需随后改指他集或移除。`;
}
