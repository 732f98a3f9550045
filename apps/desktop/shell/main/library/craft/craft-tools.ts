/*
 * Ties the tool name save_craft_doc to its handler, so that tool calls reach the handler by
 * looking up that name.
 */
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { createSaveCraftDocHandler, type SaveCraftDocumentNeeds } from "./documents/save-craft-document-tool";

export type CraftToolsNeeds = SaveCraftDocumentNeeds;

/** The tools on knowledge of the craft. */
export function createCraftTools(needs: CraftToolsNeeds): ToolHandlers {
  return new Map([["save_craft_doc", createSaveCraftDocHandler(needs)]]);
}
