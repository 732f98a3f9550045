import type { ToolDefinition } from "../../contracts/tool";
import { toolRegistry } from "../../tools/tool-registry";

/** Whoever researches a chapter, or checks that research, reads the story with these and can change nothing. */
export const WRITER_READONLY_TOOL_IDS = [
  "query_story",
  "query_relations",
  "chapter_read",
  "chapter_list",
  "query_chapter_summary",
  "query_arc_summary",
  "scene_graph_read",
  "outline_read",
  "query_promise",
  "query_cognition_graph",
  "catalog_entries",
  "get_entry",
  "query_mentions",
] as const;

export interface ToolLack {
  missing: readonly string[];
  /** None of them is registered: this program runs without story tools. */
  isTotal: boolean;
}

/** Undefined when every tool is there. */
export function findToolLack(
  resolveTool: (id: string) => ToolDefinition | undefined = (id) => toolRegistry.get(id),
): ToolLack | undefined {
  const missing = WRITER_READONLY_TOOL_IDS.filter((id) => !resolveTool(id));
  return missing.length > 0 ? { missing, isTotal: missing.length === WRITER_READONLY_TOOL_IDS.length } : undefined;
}
