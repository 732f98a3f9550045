import {
  applyEpisodeActions,
  applySceneGraphActions,
  buildRemoveChapterActions,
  type SceneGraph,
} from "@tessary/shared-contracts";
import { storedChaptersOf } from "../store/chapter-files/stored-chapters";
import { isSceneGraphLike } from "../store/creative-fields/added-scenes";
import { useAppStore } from "../store/use-app-store";
import { coerceEpisodeList, projectEpisodeRemove } from "./episode-edits";

/**
 * The chapters that are planned behind it move down by one, or their numbers would have a gap for good. Where some of them
 * are written, the numbers of their files hold, and so do the others.
 */
export function removeEpisode(episodeId: string): void {
  const { creativeFields, updateField } = useAppStore.getState();
  const episodes = coerceEpisodeList(creativeFields.episode_outlines);
  const episode = episodes?.find(({ id }) => id === episodeId);
  if (!episodes || !episode) return;
  const graph = storedGraph();
  const { episodeActions, sceneActions } = buildRemoveChapterActions(graph?.nodes ?? [], episodes, episode);
  const gesture = {};
  if (!canMoveChapters(episodes, episode.index, sceneActions.length > 0)) {
    updateField("episode_outlines", projectEpisodeRemove(episodes, episodeId));
  } else if (updateField("episode_outlines", applyEpisodeActions(episodes, episodeActions), gesture) && graph) {
    if (sceneActions.length > 0) updateField("scene_graph", applySceneGraphActions(graph, sceneActions), gesture);
  }
}

export function storedGraph(): SceneGraph | undefined {
  const { scene_graph } = useAppStore.getState().creativeFields;
  return isSceneGraphLike(scene_graph) ? (scene_graph as SceneGraph) : undefined;
}

/** Whether the chapters from there on are only planned, and nothing keeps their scenes from moving with them. */
export function canMoveChapters(
  episodes: readonly { id: string; index: number }[],
  from: number,
  movesScenes: boolean,
): boolean {
  const { currentProject, fieldMetadata, novelChapters } = useAppStore.getState();
  if (movesScenes && fieldMetadata.scene_graph?.locked) return false;
  const { episodeChapters = {} } = storedChaptersOf(useAppStore.desktop).of(currentProject?.path ?? "");
  const isWritten = (id: string) =>
    Object.hasOwn(episodeChapters, id) || novelChapters.some((chapter) => chapter.episodeId === id);
  const behind = episodes.filter(({ index }) => index >= from);
  return behind.filter(({ index }) => index === from).length === 1 && !behind.some(({ id }) => isWritten(id));
}
