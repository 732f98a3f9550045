import { buildStyleContext, readStyleCardBody } from "@tessary/desktop-agent";
import {
  buildCognitionSnapshot,
  buildPresenceSignal,
  type CognitionSnapshot,
  type PresenceSignal,
  type WorldStateSnapshot,
} from "@tessary/shared-contracts";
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

/**
 * What the reader's review is told of the story so far, and the writer of the author's style. What cannot be had is left
 * out.
 */
export async function fetchStoryContext(
  needs: StoryContextNeeds,
  projectPath: string,
): Promise<Readonly<Record<string, unknown>>> {
  const sources = {
    world_state_snapshot: fetchWorldStateSnapshotForIpc,
    cognition_snapshot: fetchCognitionSnapshotForIpc,
    presence_signal: fetchPresenceSignalForIpc,
  };
  const artifacts: Record<string, unknown> = {};
  for (const [artifact, fetch] of Object.entries(sources)) {
    try {
      const projectId = registeredProjectId(needs.projectRepository, projectPath);
      const value = projectId && (await fetch(needs.worldStore, projectId));
      if (value) artifacts[artifact] = value;
    } catch (err) {
      needs.log.warn({ projectPath, artifact, err }, "chapter chain: context left out");
    }
  }
  const styleCard = await readStyleCardBody(projectPath);
  const styleContext = styleCard && buildStyleContext(styleCard);
  if (styleContext) artifacts.style_context = styleContext;
  return artifacts;
}

function fetchWorldStateSnapshotForIpc(worldStore: WorldStore, projectId: string): WorldStateSnapshot | undefined {
  const snapshot = worldStore.buildWorldSnapshotCheckpointed(projectId);
  return snapshot.subjects.length > 0 ? snapshot : undefined;
}

async function fetchCognitionSnapshotForIpc(
  worldStore: WorldStore,
  projectId: string,
): Promise<CognitionSnapshot | null | undefined> {
  return buildCognitionSnapshot(await listPatchesInTurns(worldStore, projectId, { axis: "cognitive" }));
}

async function fetchPresenceSignalForIpc(
  worldStore: WorldStore,
  projectId: string,
): Promise<PresenceSignal[] | undefined> {
  const patches = await listPatchesInTurns(worldStore, projectId, { axis: ["cognitive", "physical"] });
  const signals = buildPresenceSignal(patches);
  return signals.length > 0 ? signals : undefined;
}
