import type { ChainEvent, ChildAgentEvent, PendingConfirmation, PermissionMode } from "@tessary/shared-contracts";
import type { z } from "zod";
import type { ToolClass } from "./permissions";
import type { SkillExecutor } from "./workflow-runtime";

export interface ToolDefinition {
  /** In snake_case; the model calls the tool by it. */
  id: string;
  /** Says under which permission modes an agent may call it. */
  class: ToolClass;
  /** For the model. */
  description: string;
  /** Rendered for the model as JSON Schema. */
  parameters: z.ZodType;
  /** The parameters come as the model wrote them: the tool checks them itself. */
  execute(parameters: unknown, context: ToolContext): Promise<ToolResult>;
  /** The call is forwarded to the executor that start-up installed. */
  __brimelRemoteProxyTool?: boolean;
}

/** What a tool is told about its caller. */
export interface ToolContext {
  /** Empty for the nodes of a chapter run, which hold no session. */
  sessionId: string;
  projectPath: string;
  /** A tool stops early when it fires. */
  abort: AbortSignal;
  /** Through it tools start child agents, chapter runs, backfills and skills. */
  skillExecutor?: SkillExecutor;
  /** 0 for the leader. */
  spawnDepth?: number;
  emitChildEvent?: EmitChildEvent;
  emitChainEvent?: EmitChainEvent;
  emitConfirmation?: (pending: PendingConfirmation) => void;
}

export type EmitChildEvent = (event: ChildAgentEvent) => void;
export type EmitChainEvent = (event: ChainEvent) => void;

export interface ToolResult {
  title: string;
  /** For the model. A failure begins with "Error: ". */
  output: string;
  /** For the page and the runtime; stored with the message. */
  metadata?: Record<string, unknown>;
  /** Ends the run after the current step. */
  terminal?: boolean;
}

/** What a `skill` result puts into its metadata as `activeSkill`: it narrows the tools of the steps that follow. */
export interface ActiveSkill {
  name?: string;
  allowedTools?: string[];
  permission?: PermissionMode;
}
