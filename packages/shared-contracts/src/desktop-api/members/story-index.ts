import type { IndexRebuildReply } from "../../knowledge/search/index-rebuild";
import type { IndexStatus } from "../../knowledge/search/index-status";
import { request } from "../member-kinds";

/** The indexes of story and craft. */
export const storyIndexMembers = {
  rebuildCraftKb: request("tessary:rebuild-craft-kb").as<() => IndexRebuildReply>(),
  getIndexStatus: request("tessary:index-status").as<(input: { projectId?: string }) => IndexStatus>(),
  rebuildStoryIndex: request("tessary:rebuild-story-index").as<(input: { projectId: string }) => IndexRebuildReply>(),
};
