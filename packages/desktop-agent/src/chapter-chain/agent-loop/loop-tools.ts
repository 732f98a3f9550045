import { cutText, errorMessage, parseJson, recordOf, type ToolCallResult } from "@tessary/shared-contracts";
import type { ToolContext, ToolDefinition } from "../../contracts/tool";
import { extractJson } from "../../model-calls/extract-json";
import { logger } from "../../runs/logger";
import { mendArguments } from "../../tools/mend-arguments";

/** Characters of a call's arguments that are shown. */
export const TOOL_ARG_SUMMARY_CAP = 200;

/** Every tool or an error: an agent that lacks some of its tools would invent what it cannot look up. */
export function resolveTools(
  toolIds: readonly string[],
  resolveTool: (id: string) => ToolDefinition | undefined,
): ReadonlyMap<string, ToolDefinition> {
  const tools = new Map<string, ToolDefinition>();
  const missing: string[] = [];
  for (const id of new Set(toolIds)) {
    const tool = resolveTool(id);
    if (tool) tools.set(id, tool);
    else missing.push(id);
  }
  if (missing.length > 0) {
    const ids = missing.join(", ");
    throw new Error(`makeAgentLoop: tool(s) not found in registry: ${ids}（接线缺工具，拒绝静默缺工具开跑）`);
  }
  return tools;
}

/** Runs one call. It never fails: what goes wrong is told to the model, which can do better in its next reply. */
export async function executeCallSafely(
  call: ToolCallResult,
  tools: ReadonlyMap<string, ToolDefinition>,
  context: ToolContext,
): Promise<string> {
  const { name } = call;
  const tool = tools.get(name);
  if (!tool) return `Error: tool "${name}" not found`;

  const parameters = readArguments(call.arguments);
  if (!parameters) {
    const raw = cutText(call.arguments, TOOL_ARG_SUMMARY_CAP);
    return `Error: malformed arguments for tool "${name}"（无法解析为 JSON 对象，请修正后重发）：${raw}`;
  }
  // The call stays in the conversation, and whoever reads it there expects an object.
  call.arguments = JSON.stringify(parameters);
  try {
    return (await tool.execute(mendArguments(tool.parameters, parameters), context)).output;
  } catch (error) {
    const message = errorMessage(error);
    logger.error({ tool: name, err: message }, "makeAgentLoop: tool execution failed");
    return `Error: ${message}`;
  }
}

export function isFailedOutput(output: string): boolean {
  return output.startsWith("Error:");
}

function readArguments(text: string): Record<string, unknown> | undefined {
  const value = parseJson(text) ?? parseJson(extractJson(text));
  // Some models wrap the object into a text.
  return recordOf(typeof value === "string" ? parseJson(value) : value);
}
