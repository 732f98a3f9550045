import {
  applyEpisodeActions,
  applySceneGraphActions,
  buildInsertChapterActions,
  type EpisodeOutline,
} from "@tessary/shared-contracts";
import { flushPendingEditorContent } from "../store/file-tabs/editor-flush";
import { useAppStore } from "../store/use-app-store";
import { coerceEpisodeList, episodesForPhase, projectEpisodeAdd } from "./episode-edits";
import { numOrZero } from "./phase-scenes";
import { canMoveChapters, storedGraph } from "./remove-episode";
import { phasesOf } from "./working-copy";

/**
 * The last chapter of its phase: those that are planned behind it move up by one. Where some of them are written, the
 * numbers of their files hold, and the new one comes at the end of the book.
 */
export function addEpisode(phaseId: string, title: string): void {
  // A phase that was added a moment ago has no place in the stored outline yet.
  flushPendingEditorContent();
  const { creativeFields, updateField } = useAppStore.getState();
  const episodes = coerceEpisodeList(creativeFields.episode_outlines);
  if (!episodes) return;
  const place = endOfPhase(episodes, creativeFields.outline, phaseId);
  const graph = storedGraph();
  const id = `ep-${crypto.randomUUID()}`;
  const newOne = { id, title, phase_ref: phaseId };
  const { episodeActions, sceneActions } = buildInsertChapterActions(graph?.nodes ?? [], episodes, place, newOne);
  const gesture = {};
  if (!canMoveChapters(episodes, place, sceneActions.length > 0)) {
    updateField("episode_outlines", projectEpisodeAdd(episodes, phaseId, title));
  } else if (updateField("episode_outlines", applyEpisodeActions(episodes, episodeActions), gesture) && graph) {
    if (sceneActions.length > 0) updateField("scene_graph", applySceneGraphActions(graph, sceneActions), gesture);
  }
}

/** A phase without episodes begins where the one before it ends. */
function endOfPhase(episodes: readonly EpisodeOutline[], outline: unknown, phaseId: string): number {
  const phases = phasesOf(outline);
  const upTo = phases.slice(0, phases.findIndex(({ id }) => id === phaseId) + 1);
  const last = upTo.map(({ id }) => episodesForPhase(episodes, outline, id).at(-1)).findLast(Boolean);
  return last ? numOrZero(last.index) + 1 : 0;
}
