/*
 * Gathers two optional additions to a chapter's artifacts: presence signals built from the
 * project's cognitive and physical patches, and a style context built from its style card. A key
 * is set only when there is something to put under it, so a caller can spread the result without
 * adding empty entries.
 */
import { buildStyleContext, readStyleCardBody } from "@tessary/desktop-agent";
import { buildPresenceSignal } from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { listPatchesInTurns } from "../../story/world-state/in-turns";
import type { WorldStore } from "../../story/world-state/world-store";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";

export interface StoryContextNeeds {
  projectRepository: Pick<ProjectRepository, "getProject">;
  worldStore: WorldStore;
  log: Logger;
}

/** What the reader's review is told of doubtful presences, and the writer of the author's style; as far as it can be had. */
export async function fetchStoryContext(
  needs: StoryContextNeeds,
  projectPath: string,
): Promise<Readonly<Record<string, unknown>>> {
  const artifacts: Record<string, unknown> = {};
  const signals = await fetchPresenceSignals(needs, projectPath);
  if (signals.length > 0) artifacts.presence_signal = signals;
  const styleCard = await readStyleCardBody(projectPath);
  // A missing or empty card skips the building, and its falsy value then keeps style_context
  // unset.
  const styleContext = styleCard && buildStyleContext(styleCard);
  if (styleContext) artifacts.style_context = styleContext;
  return artifacts;
}

async function fetchPresenceSignals({ projectRepository, worldStore, log }: StoryContextNeeds, projectPath: string) {
  try {
    const projectId = registeredProjectId(projectRepository, projectPath);
    // A folder without a registered id has no patches to look up, which counts as no signals and
    // is not worth a warning.
    if (projectId === undefined) return [];
    // The await has to stand inside the try: a listing that rejects is then caught below and costs
    // the run only its signals.
    return buildPresenceSignal(await listPatchesInTurns(worldStore, projectId, { axis: ["cognitive", "physical"] }));
  } catch (err) {
    log.warn({ projectPath, err }, "chapter chain: presence signals left out");
    return [];
  }
}
