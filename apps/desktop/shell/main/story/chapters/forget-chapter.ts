import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { StoryDatabase } from "../../ground/database/connection";
import type { MentionStore } from "../mentions/mention-store";
import type { WorldStore } from "../world-state/world-store";

export interface ForgetChapterNeeds {
  database: Pick<StoryDatabase, "transaction">;
  worldStore: Pick<WorldStore, "forgetEpisode">;
  mentionStore: Pick<MentionStore, "forgetEpisodeMentions">;
  channels: Pick<DesktopChannels, "push">;
}

/**
 * For a chapter whose text is gone for good: what the story has learned from it was never told. The episode stays in the
 * outline and can be written again. The search forgets the text itself once its file is gone.
 */
export function createForgetChapter({ database, worldStore, mentionStore, channels }: ForgetChapterNeeds) {
  return (projectId: string, episodeId: string): void => {
    database.transaction(() => {
      worldStore.forgetEpisode(projectId, episodeId);
      mentionStore.forgetEpisodeMentions(projectId, episodeId);
    });
    channels.push("world:changed", { projectId, kind: "reset" });
  };
}
