/*
 * Gathers the search tools into one map from tool id to handler, handing the same needs to each
 * factory. The factories yield pairs of id and handler, so the ids must differ: in a Map a later
 * pair replaces an earlier one.
 */
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { type CatalogToolsNeeds, createCatalogTools } from "./catalog-tools";
import { type QueryCraftNeeds, queryCraftTool } from "./query-craft";
import { type QueryRelationsNeeds, queryRelationsTool } from "./query-relations";
import { type QueryStoryNeeds, queryStoryTool } from "./query-story";

export type StorySearchToolsNeeds = QueryStoryNeeds & QueryRelationsNeeds & QueryCraftNeeds & CatalogToolsNeeds;

/** The tools that find what the work holds. */
export function createStorySearchTools(needs: StorySearchToolsNeeds): ToolHandlers {
  return new Map([
    queryStoryTool(needs),
    queryRelationsTool(needs),
    queryCraftTool(needs),
    ...createCatalogTools(needs),
  ]);
}
