/*
 * Holds the process's one tool executor, which has to be set before a remote tool is first run.
 */
import type { ToolExecutor } from "../contracts/production-functions";

let executeTool: ToolExecutor | undefined;

export function setExecuteToolFn(executor: ToolExecutor): void {
  executeTool = executor;
}

export function getExecuteToolFn(): ToolExecutor {
  if (!executeTool) throw new Error("executeTool not initialized — call setExecuteToolFn first");
  return executeTool;
}
