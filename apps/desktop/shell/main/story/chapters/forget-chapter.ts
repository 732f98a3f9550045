import { removeOutdatedBeats } from "@tessary/desktop-agent";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { StoryDatabase } from "../../ground/database/connection";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import type { MentionStore } from "../mentions/mention-store";
import type { WorldStore } from "../world-state/world-store";

export interface ForgetChapterNeeds {
  database: Pick<StoryDatabase, "transaction">;
  worldStore: Pick<WorldStore, "forgetEpisode">;
  mentionStore: Pick<MentionStore, "forgetEpisodeMentions">;
  channels: Pick<DesktopChannels, "push">;
  projectRepository: Pick<ProjectRepository, "listProjects">;
}

/**
 * For a chapter whose text is gone for good: what the story has learned from it was never told. The episode stays in the
 * outline and can be written again. The search forgets the text itself once its file is gone.
 */
export function createForgetChapter(needs: ForgetChapterNeeds) {
  const { database, worldStore, mentionStore, channels, projectRepository } = needs;
  /** By project. With a folder, many chapters go at once. */
  const gone = new Map<string, Set<string>>();

  /** What the chapter has paid off or brought to an end is owed and open again. */
  const forgetBeats = async (projectId: string) => {
    const episodeIds = gone.get(projectId) ?? new Set();
    gone.delete(projectId);
    const path = projectRepository.listProjects().find((project) => project.projectId === projectId)?.path;
    if (path === undefined) return;
    await removeOutdatedBeats("promises", path, { episodeIds });
    await removeOutdatedBeats("arcs", path, { episodeIds });
  };

  return (projectId: string, episodeId: string): void => {
    database.transaction(() => {
      worldStore.forgetEpisode(projectId, episodeId);
      mentionStore.forgetEpisodeMentions(projectId, episodeId);
    });
    channels.push("world:changed", { projectId, kind: "reset" });
    const others = gone.get(projectId);
    if (others) others.add(episodeId);
    else {
      gone.set(projectId, new Set([episodeId]));
      setImmediate(() => void forgetBeats(projectId));
    }
  };
}
