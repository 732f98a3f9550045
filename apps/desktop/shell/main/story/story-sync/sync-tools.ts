import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { STORY_SYNC_TOOL, type StorySyncToolsNeeds, storySyncApplyHandler } from "./apply-tool";

export type { StorySyncToolsNeeds };

/** The tool that carries a chapter's changes into the plan. */
export function createStorySyncTools(needs: StorySyncToolsNeeds): ToolHandlers {
  return new Map([[STORY_SYNC_TOOL, (call) => storySyncApplyHandler(needs, call)]]);
}
