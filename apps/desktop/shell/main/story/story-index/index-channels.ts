/*
 * Connects the two index channels to the functions that read the index status and rebuild the
 * index, after reducing the input of either to a project id or undefined.
 */
import { isFilledText } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { type IndexStatusNeeds, readIndexStatus } from "./index-status";
import { type IndexRebuildNeeds, rebuildStoryIndex } from "./rebuild-index";

/** The state of the story's index, and its renewal. */
export function registerTessaryIndexIpc(channels: DesktopChannels, needs: IndexStatusNeeds & IndexRebuildNeeds): void {
  channels.answer("tessary:index-status", (input) => readIndexStatus(needs, namedProject(input)));
  channels.answer("tessary:rebuild-story-index", (input) => rebuildStoryIndex(needs, namedProject(input)));
}

/**
 * Without a usable id, `readIndexStatus` still answers for the craft entries and gives zeros for
 * the story.
 */
function namedProject(input: { projectId?: string } | undefined): string | undefined {
  return isFilledText(input?.projectId) ? input.projectId : undefined;
}
