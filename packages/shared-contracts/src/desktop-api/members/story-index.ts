import { request } from "../member-kinds";

/** The indexes of story and craft. */
export const storyIndexMembers = {
  rebuildCraftKb: request("tessary:rebuild-craft-kb").as<() => unknown>(),
  getIndexStatus: request("tessary:index-status").as<(input: unknown) => unknown>(),
  rebuildStoryIndex: request("tessary:rebuild-story-index").as<(input: unknown) => unknown>(),
};
