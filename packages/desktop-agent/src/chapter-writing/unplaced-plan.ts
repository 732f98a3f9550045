import type { SceneGraph } from "@tessary/shared-contracts";

const MOST_SCENES = 8;

/** A chapter gets its place in the book from its episode. Without one, a finished text could not be saved as a chapter. */
export const missingEpisodeText = (episodeId: string): string =>
  `集纲里还没有「${episodeId}」这一集，写好的正文没有地方放。先用 episode_outlines_update 加上它，再来写。`;

/** Scenes are planned before episodes, and wait for somebody to say where they are told. Those planned nearest come first. */
export function unplacedScenesText({ nodes }: SceneGraph, episodeId: string, episodeIndex: number): string {
  const unplaced = nodes
    .filter(({ episodeId, presentationSpans }) => !episodeId && !presentationSpans)
    .map((scene) => ({ scene, distance: Math.abs(scene.presentationOrder.chapter - episodeIndex) }))
    .sort((one, other) => one.distance - other.distance)
    .slice(0, MOST_SCENES)
    .map(({ scene: { id, title } }) => (title ? `${title}（${id}）` : id));
  if (unplaced.length === 0) return "";
  return `这些场已经建好，还没有排到哪一集：${unplaced.join("、")}。属于这一章的，用 scene_graph_update 给它写上 episodeId「${episodeId}」，不用另建。`;
}
