/*
 * Returns a listener that copies each episode's outline index into the world store when a project
 * is saved. It remembers the last places written per project directory, so that saves which leave
 * the outline's order alone cost no write.
 */
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import type { WorldStore } from "./world-store";

export interface FollowOutlineNeeds {
  projectDocuments: Pick<ProjectDocuments, "loadProject">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  worldStore: Pick<WorldStore, "placeEpisodes">;
  log: Logger;
}

/** Called after every save of a project: the ledgers count their chapters as the outline does. */
export function createOutlineFollower({ projectDocuments, projectRepository, worldStore, log }: FollowOutlineNeeds) {
  const placesKnown = new Map<string, string>();
  return (projectDir: string): void => {
    try {
      const projectId = registeredProjectId(projectRepository, projectDir);
      const { episode_outlines: episodes = [] } = projectDocuments.loadProject(projectDir) ?? {};
      // Only index and id enter the comparison, as in "0 e1" and "1 e2" on separate lines; a
      // changed title doesn't count.
      const places = episodes.map(({ id, index }) => `${index} ${id}`).join("\n");
      if (projectId === undefined || episodes.length === 0 || placesKnown.get(projectDir) === places) return;
      worldStore.placeEpisodes(projectId, new Map(episodes.map(({ id, index }) => [id, index])));
      // Set only after the write went through, so a failed attempt is repeated at the next save.
      placesKnown.set(projectDir, places);
    } catch (err) {
      log.warn({ projectDir, err }, "the ledgers still count their chapters as before");
    }
  };
}
