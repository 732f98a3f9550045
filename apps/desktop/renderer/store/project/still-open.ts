import type { GetState } from "../create-slice";
import { projectEpoch } from "../project-reset";

/**
 * Remembers which project is open now. Ask the answer after every wait: a result may land only while it holds. Leaving
 * the project and coming back counts as another visit.
 */
export function stillOpen(get: GetState): () => boolean {
  const path = get().currentProject?.path;
  const epoch = projectEpoch();
  return () => get().currentProject?.path === path && projectEpoch() === epoch;
}
