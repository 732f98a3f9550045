import type { ToolDefinition } from "../contracts/tool";
import { episodePlannerTool, storyPlannerTool } from "./planner-tools";
import { researcherTool } from "./researcher-tool";
import { styleAnalyzerTool } from "./style-analyzer-tool";

/** Sending out planners, the researcher and the style analyst. */
export const planningTools: readonly ToolDefinition[] = [
  researcherTool,
  storyPlannerTool,
  episodePlannerTool,
  styleAnalyzerTool,
];
