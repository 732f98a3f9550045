import { errorMessage } from "@tessary/shared-contracts";
import type { ToolContext } from "../contracts/tool";
import type { AllowedTools } from "../contracts/tool-ids";
import { logger } from "../runs/logger";

/** In whose conversation the role is asked. It stops with that one, and its work is shown there. */
export type AgentCaller = Pick<ToolContext, "sessionId" | "abort" | "skillExecutor" | "spawnDepth" | "emitChildEvent">;

export interface AgentAnswer {
  /** All that the agent said. */
  content?: string;
  /** The caller runs where no agent can be asked. */
  unavailable?: true;
  /** Why there was no answer: the agent was stopped, or its model failed. */
  error?: string;
}

export interface AgentQuestion {
  /** By the names in the role's prompt file. */
  variables: Readonly<Record<string, string>>;
  allowedTools: AllowedTools;
  /** What a failure costs, for the log. */
  warning?: string;
  /** Further fields of that log entry. */
  details?: Record<string, unknown>;
}

/**
 * Asks a role whose prompts stand in its prompt file. Never throws: a failure is a value and one warning in the log. That
 * no agent can be asked is a value alone, since most callers have another way.
 */
export async function askAgent(
  { skillExecutor, sessionId, abort, spawnDepth, emitChildEvent }: AgentCaller,
  role: string,
  { variables, allowedTools, warning = "an agent gave no answer", details }: AgentQuestion,
): Promise<AgentAnswer> {
  if (!skillExecutor) return { unavailable: true };
  try {
    const options = { abort, spawnDepth, emitChildEvent, allowedTools };
    const { content } = await skillExecutor.runAgentWithExplicitSystem(sessionId, role, variables, options);
    return { content };
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ sessionId, role, err, ...details }, warning);
    return { error: err };
  }
}
