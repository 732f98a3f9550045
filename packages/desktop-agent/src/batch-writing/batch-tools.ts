import type { ToolDefinition } from "../contracts/tool";
import { batchStatusTool } from "./batch-status";
import { endBatchTool } from "./end-batch";
import { setParticipationGearTool } from "./participation-gear";
import { startBatchTool } from "./start-batch";

/** Writing a stretch of chapters without the author. */
export const batchTools: readonly ToolDefinition[] = [
  startBatchTool,
  batchStatusTool,
  endBatchTool,
  setParticipationGearTool,
];
