import {
  applyEpisodeActions,
  applySceneGraphActions,
  buildInsertChapterActions,
  type EpisodeOutline,
  mentionedIds,
  newEpisodeId,
  type SceneGraph,
  type SceneNode,
} from "@tessary/shared-contracts";
import { translate } from "../locales/translate";
import { storedChaptersOf } from "../store/chapter-files/stored-chapters";
import { keepUnchanged } from "../store/creative-fields/keep-unchanged";
import { tellOfLock } from "../store/creative-fields/tell-of-lock";
import { applyPendingDrop } from "../store/scene-graph/chapter-drop";
import {
  type EpisodesById,
  type EpisodesByIndex,
  episodeLookups,
  resolveSceneChapterRange,
  storedEpisodes,
} from "../store/scene-graph/scene-chapters";
import { buildNewSceneAtChapterAction } from "../store/scene-graph/scene-edits";
import { useAppStore } from "../store/use-app-store";
import { applyActions, editSceneGraph, readEditableGraph, readEpisodes } from "./scene-graph-edit";

/**
 * The last step of every gesture that moves, stretches or makes a scene. `stored` is the graph before the gesture, `moved`
 * the one after it. A chapter is written from the scenes that name its episode, so a scene of one column has to name it,
 * too; a wide one has its spans, and one that waits for a chapter neither. Gives back `stored` when nothing has changed.
 */
export function placeInChapter(
  stored: SceneGraph,
  moved: SceneGraph,
  sceneId: string,
  episodeOutlines: unknown,
): SceneGraph {
  if (moved === stored) return stored;
  const lookups = episodeLookups(storedEpisodes(episodeOutlines));
  const nodes = moved.nodes.map((scene, place) =>
    scene.id === sceneId ? (keepUnchanged(stored.nodes[place], withEpisode(scene, ...lookups)) as SceneNode) : scene,
  );
  const isUnchanged = nodes.length === stored.nodes.length && nodes.every((scene, at) => scene === stored.nodes[at]);
  return isUnchanged ? stored : { ...moved, nodes };
}

function withEpisode(scene: SceneNode, byId: EpisodesById, byIndex: EpisodesByIndex): SceneNode {
  const range = resolveSceneChapterRange(scene, byId, byIndex);
  if (range && range.colStart !== range.colEnd) return scene;
  const { presentationSpans, episodeId, ...placed } = scene;
  const episode = range && byIndex.get(range.colStart);
  return episode ? { ...placed, episodeId: episode.id } : placed;
}

/** For a drop among the scenes that wait for a chapter. */
export function parkScene(sceneId: string): void {
  editSceneGraph((graph) => placeInChapter(graph, applyPendingDrop(graph, sceneId), sceneId, readEpisodes()));
}

/** The new scene comes last in the chapter and is shown with its title ready to be typed. */
export function addSceneInChapter(chapter: number): void {
  const { creativeFields, focusedLineId, setSelectedNodeId, setDrawerTitleFocus } = useAppStore.getState();
  const graph = readEditableGraph();
  if (!graph) return;
  const episodes = readEpisodes();
  const action = buildNewSceneAtChapterAction(graph, chapter, {
    episodes,
    focusedLineId,
    mentioned: mentionedIds("S", creativeFields),
  });
  if (action.op !== "add_scene") return;
  const { id } = action.scene;
  editSceneGraph((stored) => placeInChapter(stored, applySceneGraphActions(stored, [action]), id, episodes));
  if (!readEditableGraph()?.nodes.some((scene) => scene.id === id)) return;
  setDrawerTitleFocus(true);
  setSelectedNodeId(id);
}

/**
 * Makes a new chapter in front of the one there, and says why when it cannot. It takes two fields, the episodes first; a
 * lock on one of them would let only the other through.
 */
export function insertChapter(chapter: number): void {
  const state = useAppStore.getState();
  const graph = readEditableGraph();
  const episodes = readEpisodes() as EpisodeOutline[] | undefined;
  if (!graph || !episodes) return;

  const { currentProject, fieldMetadata, resolvedLocale } = state;
  if (fieldMetadata.scene_graph?.locked || fieldMetadata.episode_outlines?.locked) {
    tellOfLock(useAppStore, ["scene_graph", "episode_outlines"], "structure.ctx.insertChapterLocked");
    return;
  }

  const title = translate(resolvedLocale, "structure.ctx.insertChapterTitle");
  const { episodeChapters } = storedChaptersOf(useAppStore.desktop).of(currentProject?.path ?? "");
  const id = newEpisodeId([...episodes, ...mentionedIds("ep", state.creativeFields)], episodeChapters);
  const insertion = buildInsertChapterActions(graph.nodes, storedEpisodes(episodes), chapter, { id, title });
  const gesture = {};
  state.updateField("episode_outlines", applyEpisodeActions(episodes, insertion.episodeActions), gesture);
  applyActions(insertion.sceneActions, gesture);
}
