import type { ToolDefinition } from "../contracts/tool";
import { toolRegistry } from "../tools/tool-registry";
import { fileTools } from "./file-tools";
import { spawnAgentTool } from "./spawn-agent";

/**
 * Models see the tools in this order, so a new one enters at its place: files and story memory; skills, child agents and
 * chapter runs; images, chapters and the outline; structure, story search, world state and ledgers; curves, briefs and
 * preferences; versions and research; planners; craft and settings.
 */
const BUILT_IN_TOOLS: readonly ToolDefinition[] = [...fileTools, spawnAgentTool];

/** Once at start-up, after the tool executor is installed. */
export function registerBuiltinTools(): void {
  for (const tool of BUILT_IN_TOOLS) toolRegistry.register(tool);
}
