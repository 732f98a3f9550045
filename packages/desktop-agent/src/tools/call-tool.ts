import { errorMessage, recordOf } from "@tessary/shared-contracts";
import type { ToolContext } from "../contracts/tool";
import type { ToolId } from "../contracts/tool-ids";
import { logger } from "../runs/logger";
import { toolRegistry } from "./tool-registry";

export interface ToolAnswer {
  /** What the tool told the program; many refusals come without it. */
  metadata?: Record<string, unknown>;
  /** Its words for a model: the reason of a refusal stands there. */
  output?: string;
  /** The tool is not registered. */
  missing?: true;
  /** Why there was no reply at all: the tool is missing, or it threw. */
  error?: string;
}

export interface ToolCaller {
  projectPath: string;
  /** In whose conversation the call is made; it stops with that one. */
  context?: Pick<ToolContext, "sessionId" | "abort">;
  /** What a failed call costs, for the log. */
  warning?: string;
  /** Further fields of that log entry. */
  details?: Record<string, unknown>;
}

/**
 * Calls a tool for the program itself, mostly outside any conversation. Never throws: a call that fails is a value and one
 * warning in the log. A missing tool is a value alone, since most callers have another way.
 */
export async function callTool(
  toolId: ToolId,
  parameters: unknown,
  { projectPath, context, warning = "tool call of the program failed", details }: ToolCaller,
): Promise<ToolAnswer> {
  const tool = toolRegistry.get(toolId);
  if (!tool) return { missing: true, error: `tool "${toolId}" is not registered` };
  try {
    const { metadata, output } = await tool.execute(parameters, {
      ...makeToolContext(projectPath),
      ...(context && { sessionId: context.sessionId, abort: context.abort }),
    });
    return { metadata: recordOf(metadata), output };
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ projectPath, toolId, err, ...details }, warning);
    return { error: err };
  }
}

/** Without a session, and with a signal that never fires: such a call runs to its end. */
export function makeToolContext(projectPath: string): ToolContext {
  return { sessionId: "", projectPath, abort: new AbortController().signal };
}
