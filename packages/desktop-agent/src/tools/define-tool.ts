import type { ToolContext, ToolDefinition, ToolResult } from "../contracts/tool";
import { getExecuteToolFn } from "./tool-executor";

/** A tool that runs inside the agent runtime, with all that its context offers. */
export function defineTool(definition: ToolDefinition): ToolDefinition {
  return definition;
}

/** A tool whose work is done by a handler of the main process. */
export function remoteToolProxy(definition: Omit<ToolDefinition, "execute">): ToolDefinition {
  return {
    ...definition,
    execute: (given, context) => executeRemoteTool(definition.id, given, context),
    __brimelRemoteProxyTool: true,
  };
}

export function isRemoteProxyTool(tool: ToolDefinition): boolean {
  return tool.__brimelRemoteProxyTool === true;
}

/** Also for tools of the runtime that add something to a handler's reply. */
export async function executeRemoteTool(
  toolId: string,
  parameters: unknown,
  { projectPath, sessionId, abort }: ToolContext,
): Promise<ToolResult> {
  return getExecuteToolFn()(toolId, parameters, { projectDir: projectPath, sessionId, abort });
}
