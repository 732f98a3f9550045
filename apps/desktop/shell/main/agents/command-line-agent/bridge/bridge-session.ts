import type { Server } from "node:net";
import type {
  BridgeFaceEntry,
  EmitChainEvent,
  EmitChildEvent,
  SkillExecutor,
  ToolPolicy,
} from "@tessary/desktop-agent";
import type { PermissionMode } from "@tessary/shared-contracts";

export interface BridgeSessionRequest {
  sessionId: string;
  projectDir: string;
  permissionMode: PermissionMode;
  /** The tools that the agent is offered; it can call no other. */
  face: readonly BridgeFaceEntry[];
}

/**
 * What the bridge knows of one agent session. The turn that runs sets the optional fields; the active skill bounds every
 * call that comes after it was set.
 */
export interface BridgeSession
  extends BridgeSessionRequest,
    Pick<ToolPolicy, "activeSkillAllowedTools" | "activeSkillPermission"> {
  faceNames: ReadonlySet<string>;
  pipeName: string;
  token: string;
  /** Aborted when the session is closed or the author stops it. */
  abortController: AbortController;
  /** Oldest first. */
  callRecords: BridgeCallRecord[];
  callsUnderWay: number;
  presentResult: PresentedResult;
  /** Milliseconds. */
  createdAt: number;
  lastActivityAt: number;
  pipeServer: Server;
  emitChainEvent?: EmitChainEvent;
  emitChildEvent?: EmitChildEvent;
  agentRuntime?: () => SkillExecutor;
  /** The turn that set `callListener`. */
  callOwner?: string;
  callListener?: (call: BridgeCallRecord) => void;
}

export type PresentedResult = { called: false } | { called: true; awaiting: boolean; summary?: string; at: number };

/** Which check decided a call before the tool itself. */
export type BridgeGate = "face" | "policy" | "self-review";

export type BridgeCallOutcome = { gate?: BridgeGate } & (
  | { ok: true; output: string; metadata?: Record<string, unknown> }
  | { ok: false; error: string }
);

export type BridgeCallRecord = {
  /** Counts the finished calls of all sessions. */
  id: number;
  toolId: string;
  arguments?: unknown;
  /** Milliseconds, when the call finished. */
  at: number;
} & BridgeCallOutcome;
