import type { AgentSession, BgTaskNotify } from "@tessary/shared-contracts";
import type { BgTaskOutcome } from "./background-task";
import type { PermissionService } from "./permissions";
import type { EmitChildEvent } from "./tool";
import type { AllowedTools } from "./tool-ids";

/** An agent's role as a Markdown file of the project shapes it. */
export interface AgentDefinition {
  role: string;
  description?: string;
  /** Carried along; it chooses no model. */
  model?: string;
  /** Callers offer every tool when it is empty. */
  allowedTools?: string[];
  systemPrompt: string;
  /** The file. */
  location: string;
}

export interface SubagentDispatch {
  parentSessionId: string;
  role: string;
  prompt: string;
  /** Does the child's work in its new session. */
  complete(child: SubagentCompletion): Promise<{ content: string }>;
}

export interface SubagentCompletion {
  session: AgentSession;
  permission: PermissionService;
  prompt: string;
  role: string;
  /** The run's own stop signal; only of a child in the background. */
  signal?: AbortSignal;
}

export interface SubagentDispatchResult {
  session: AgentSession;
  permission: PermissionService;
  result: { childSessionId: string; role: string; content: string; status: "completed" };
}

export interface BackgroundDispatchHandle {
  session: AgentSession;
  permission: PermissionService;
  childSessionId: string;
  /** Never fails. */
  outcome: Promise<BgTaskOutcome>;
}

/** Creates a child's session and runs its work there. */
export interface SubagentRuntime {
  dispatch(input: SubagentDispatch): Promise<SubagentDispatchResult>;
  dispatchBackground(input: SubagentDispatch & { signal?: AbortSignal }): BackgroundDispatchHandle;
}

export interface RunSubagentOptions {
  abort?: AbortSignal;
  /** The caller's own depth. */
  spawnDepth?: number;
  emitChildEvent?: EmitChildEvent;
}

export interface RunPromptFileAgentOptions extends RunSubagentOptions {
  allowedTools?: AllowedTools;
}

export interface RunBackgroundSubagentOptions {
  spawnDepth?: number;
  /** "toast" when absent. */
  notify?: BgTaskNotify;
}
