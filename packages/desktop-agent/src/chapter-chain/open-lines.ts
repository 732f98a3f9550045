import type { SceneGraph } from "@tessary/shared-contracts";
import { indexByEpisodeId } from "./episode-order";

/** The scene graph with those lines alone that have begun by the chapter and did not end before it. */
export function withOpenLines(
  sceneGraph: SceneGraph | undefined,
  episodeOutlines: unknown,
  episodeId: string | undefined,
): SceneGraph | undefined {
  const indexes = indexByEpisodeId(episodeOutlines);
  const now = indexes.get(episodeId ?? "");
  if (!sceneGraph?.lines || now === undefined) return sceneGraph;
  const ended = new Set<string>();
  const spans = new Map<string, { first: number; last: number }>();
  for (const { id, episodeId, lineTags } of sceneGraph.nodes) {
    // A scene without a place may be told in any chapter, also in this one.
    const at = indexes.get(episodeId ?? "") ?? now;
    if (at < now) ended.add(id);
    for (const line of lineTags) {
      const { first, last } = spans.get(line) ?? { first: at, last: at };
      spans.set(line, { first: Math.min(first, at), last: Math.max(last, at) });
    }
  }
  const lines = sceneGraph.lines.filter(({ id, convergence_target }) => {
    const { first, last } = spans.get(id) ?? { first: now, last: now };
    return first <= now && (last >= now || !ended.has(convergence_target ?? ""));
  });
  return { ...sceneGraph, lines };
}
