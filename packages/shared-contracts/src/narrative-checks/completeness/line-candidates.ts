/*
 * Describes each line of the scene graph and counts the scenes in which the written chapters touch
 * it. The scenes are counted once for all lines, and each line then looks up its own number, with
 * zero for a line that no written scene carries. Empty texts become absent values or false flags.
 */
import { givenFields } from "../../record-rules/given-fields";
import type { SceneGraph, SceneLine } from "../../scene-graph/scene-records";
import { isFilledText, listOf, recordOf, recordsIn } from "../../text/record";

/** A line of the scene graph, with how often the written chapters have told of it. */
export interface LineCandidate {
  id: string;
  name: string;
  topology_role: string;
  mice_type?: string;
  /** The line says what kind of story it tells. */
  outcomeTypeAnnotated: boolean;
  hasThemeRef: boolean;
  hasWorldEventRef: boolean;
  sceneCountInWrittenEpisodes: number;
  convergence_target?: string;
  visibilityStatus: "open" | "hidden-until";
  /**
   * Filled only for a hidden line whose target is a text that is not empty.
   */
  visibilityTarget?: string;
}

export function collectLineCandidates(
  sceneGraph: Pick<SceneGraph, "lines" | "nodes"> | null | undefined,
  writtenEpisodeIds: Iterable<string>,
): LineCandidate[] {
  const sceneCounts = countScenesByLine(sceneGraph?.nodes, new Set(writtenEpisodeIds));
  return (sceneGraph?.lines ?? []).map((line) =>
    givenFields({
      id: line.id,
      name: line.name,
      topology_role: line.topology_role,
      mice_type: line.mice_type || undefined,
      outcomeTypeAnnotated: Boolean(line.mice_type),
      hasThemeRef: Boolean(line.themeRef),
      hasWorldEventRef: Boolean(line.worldEventRef),
      sceneCountInWrittenEpisodes: sceneCounts.get(line.id) ?? 0,
      convergence_target: line.convergence_target || undefined,
      ...visibilityOf(line),
    }),
  );
}

/**
 * Keys stay unknown because stored tags may hold anything; a stray tag only adds an entry that no
 * line asks for.
 */
function countScenesByLine(scenes: unknown, written: ReadonlySet<unknown>): Map<unknown, number> {
  const counts = new Map<unknown, number>();
  for (const { episodeId, lineTags } of recordsIn(scenes)) {
    if (!written.has(episodeId)) continue;
    // The set keeps a scene tagged [main, main] from counting twice for main.
    for (const lineId of new Set(listOf(lineTags))) counts.set(lineId, (counts.get(lineId) ?? 0) + 1);
  }
  return counts;
}

/**
 * Whatever is not a record with the status "hidden-until" counts as open, a bare text included.
 */
function visibilityOf(line: SceneLine): Pick<LineCandidate, "visibilityStatus" | "visibilityTarget"> {
  // Older graphs hold a bare text here.
  const { status, target } = recordOf(line.visibility) ?? {};
  if (status !== "hidden-until") return { visibilityStatus: "open" };
  return { visibilityStatus: status, visibilityTarget: isFilledText(target) ? target : undefined };
}
