/*
 * Turns the names in a selection into ids, or into one text that lists every name not found. Each
 * scene name is tried as a scene first and as a chapter second, and a chapter is replaced by its
 * scenes in writing order. The result has the same shape as the input and goes on to the planning
 * of the batch.
 */
import {
  findNamed,
  givenFields,
  namedEpisodes,
  namedLines,
  namedScenes,
  notFoundText,
  type SceneGraph,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import type { BatchProject } from "./batch-project";
import { resolveSceneEpisodeCandidates } from "./scene-chapters";
import { type BatchSelection, inWritingOrder } from "./scene-plan";

/**
 * The leader calls lines and scenes as the author does. A chapter stands for its scenes, and chapters that are asked for
 * are written to their end. A text is the refusal of a name that nobody knows.
 */
export function selectByName(
  { lineTag, targetAnchorSceneId, sceneIds }: BatchSelection,
  { sceneGraph, episodeOutlines, novelChapters, chapterOf }: BatchProject & { sceneGraph: SceneGraph },
): BatchSelection | string {
  const scenes = namedScenes(sceneGraph);
  const novel = { chapters: novelChapters, episode_chapters: Object.fromEntries(chapterOf) };
  const episodes = namedEpisodes({ episode_outlines: episodeOutlines, novel });
  const unknown: string[] = [];
  // Set by `scenesCalled`, so it may be read only after the names have been resolved.
  let isByChapter = false;
  const scenesCalled = (name: string): string[] => {
    const { found: scene, nearest } = findNamed(scenes, name);
    if (scene) return [scene.id];
    const episode = findNamed(episodes, name, { isNumbered: true }).found;
    const own = scenesOfEpisode(sceneGraph, episode?.id).filter(
      (node) => episode && resolveSceneEpisodeCandidates(node).includes(episode.id),
    );
    // A chapter that exists but carries no scene is refused like an unknown name.
    if (own.length === 0) unknown.push(notFoundText(name, nearest));
    else isByChapter = true;
    return inOrder(own.map(({ id }) => id));
  };
  const inOrder = (ids: readonly string[]) => inWritingOrder(sceneGraph, new Set(ids), episodeOutlines);

  const line = lineTag ? findNamed(namedLines(sceneGraph), lineTag) : undefined;
  if (lineTag && !line?.found) unknown.push(notFoundText(lineTag, line?.nearest ?? []));
  const chosen = sceneIds?.flatMap(scenesCalled);
  // Without this end the plan would stop at the first anchor role, perhaps in the middle of a
  // chapter that was asked for.
  const end = isByChapter && chosen ? inOrder(chosen).at(-1) : undefined;
  // If the anchor names a chapter, its last scene in writing order closes the batch.
  const anchor = targetAnchorSceneId ? scenesCalled(targetAnchorSceneId).at(-1) : end;
  if (unknown.length > 0) return unknown.join("\n");
  return givenFields<BatchSelection>({ lineTag: line?.found?.id, targetAnchorSceneId: anchor, sceneIds: chosen });
}
