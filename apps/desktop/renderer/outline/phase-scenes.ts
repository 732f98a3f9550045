import { isFilledText, recordOf, recordsIn } from "@tessary/shared-contracts";
import { oncePerValue } from "../store/creative-fields/once-per-value";
import type { TurningPointRow } from "./working-copy";

/** How many scenes run on the lines of a phase. One that runs on several of them counts once. */
export function countPhaseScenes(sceneGraph: unknown, phaseId: string): number {
  const graph = recordOf(sceneGraph);
  return graph ? (scenesByPhase(graph).get(phaseId) ?? 0) : 0;
}

const scenesByPhase = oncePerValue((graph) => {
  const { lines, nodes } = graph as Record<string, unknown>;
  const phaseOfLine = new Map(recordsIn(lines).map(({ id, phase_ref }) => [id, phase_ref]));
  const counts = new Map<unknown, number>();
  /** The last scene that was counted for each phase. */
  const counted = new Map<unknown, unknown>();
  for (const scene of recordsIn(nodes)) {
    if (typeof scene.id !== "string" || !Array.isArray(scene.lineTags)) continue;
    for (const line of scene.lineTags) {
      const phaseId = phaseOfLine.get(line);
      if (phaseId === undefined || counted.get(phaseId) === scene) continue;
      counted.set(phaseId, scene);
      counts.set(phaseId, (counts.get(phaseId) ?? 0) + 1);
    }
  }
  return counts;
});

export interface AnchorScene {
  id: string;
  title?: string;
}

/**
 * The scene of each turning point, by their order: the first core anchor of the outline is the earliest core anchor of the
 * story. Forks have none.
 */
export function anchorScenesForTurningPoints(
  types: readonly TurningPointRow["type"][],
  sceneGraph: unknown,
): (AnchorScene | undefined)[] {
  const graph = recordOf(sceneGraph);
  const anchors = graph && anchorsByRole(graph);
  const counts = new Map<string, number>();
  return types.map((type) => {
    const count = counts.get(type) ?? 0;
    counts.set(type, count + 1);
    return anchors?.get(type)?.[count];
  });
}

const ANCHOR_ROLES = ["core-anchor", "secondary-anchor"];

const anchorsByRole = oncePerValue((graph) => {
  const scenes = recordsIn((graph as Record<string, unknown>).nodes)
    .flatMap(({ id, role, title, storyTime }) =>
      typeof id === "string"
        ? [{ id, role, ...(isFilledText(title) && { title }), storyTime: numOrZero(storyTime) }]
        : [],
    )
    .sort((a, b) => a.storyTime - b.storyTime || a.id.localeCompare(b.id));
  return new Map<string, AnchorScene[]>(
    ANCHOR_ROLES.map((anchor) => [anchor, scenes.filter(({ role }) => role === anchor)]),
  );
});

export const numOrZero = (value: unknown): number => (typeof value === "number" && Number.isFinite(value) ? value : 0);
