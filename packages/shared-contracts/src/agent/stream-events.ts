import type { BatchKind } from "../chapter-run/batch-run";
import type { ToolCallResult } from "../model/generation-request";
import type { ModelFallback } from "../model/model-fallback";
import type { SessionRole } from "./agent-session";
import type { BgTaskNotify } from "./background-task";
import type {
  ChainNodeArtifact,
  ChainNodeStatus,
  ChainPauseKind,
  ChainPiece,
  ChainRunStatus,
  ChainToolCall,
} from "./chapter-run-progress";
import type { ContextUsage } from "./context-state";
import type { PendingConfirmation } from "./permissions";
import type { SessionMessage, StoredToolResult } from "./session-message";

/** What a chapter run writes, and the title that the plan has for it; empty without one. */
export interface PlannedChapter {
  episodeId: string;
  title: string;
}

/** Everything that travels to the window on "agent:stream-event", by type. */
export interface StreamEventData {
  /** A finished answer. */
  assistant: AssistantEventData;
  /** The results of one finished tool message. */
  tool: ToolEventData;
  delta: StreamedPiece;
  /** A child agent reports, at any depth. */
  child: ChildAgentEvent;
  confirm_required: PendingConfirmation;
  compaction: { compactedCount: number };
  "context-usage": ContextUsage;
  /** `nodeId` and `role` only from a chapter run. */
  "model-fallback": ModelFallback & { nodeId?: string; role?: string };
  /** A phase of a turn on the command-line agent. */
  "bridge-notice": BridgeNotice;
  done: { status: "completed" | "aborted" };
  error: { message: string };
  "chain-delta": ChainPiece & { seq: number };
  /** A node ended, or the whole run under the node id "__chain_run__". */
  "chain-node-done": {
    nodeId: string;
    status: ChainNodeStatus | ChainRunStatus;
    pauseKind?: ChainPauseKind;
    chapter?: PlannedChapter;
  };
  "chain-node-artifact": ChainNodeArtifact & { seq: number };
  "chain-tool": ChainToolCall;
  /** A background child ended. Sent under its parent session. */
  "bg-update": BgUpdate;
}

export type StreamEventType = keyof StreamEventData;

/** An event as the runtime makes it. */
export type RuntimeEventPayload<Type extends StreamEventType = StreamEventType> = {
  [Each in Type]: { type: Each; data: StreamEventData[Each] };
}[Type];

/** An event on its way to the window. Without a session id the window drops it. */
export type AgentStreamEvent = RuntimeEventPayload & {
  sessionId: string;
  projectPath?: string;
  /** Only on events that belong to no request of the window, and only where the session has a role. */
  sessionRole?: SessionRole;
};

/** What a chapter run sends. */
export type ChainEvent = RuntimeEventPayload<
  "chain-delta" | "chain-node-done" | "chain-node-artifact" | "chain-tool" | "model-fallback"
>;

export interface AssistantEventData extends Pick<SessionMessage, "id" | "content" | "kind" | "reasoning" | "batchId"> {
  toolCalls?: ToolCallResult[];
  batchKind?: BatchKind;
}

export interface ToolEventData {
  id: string;
  results: StoredToolResult[];
  batchId?: string;
  batchKind?: BatchKind;
}

/** A piece of an answer that is still being written. */
export interface StreamedPiece {
  /** The id that the finished answer will carry. */
  messageId: string;
  channel: "text" | "reasoning" | "tool";
  delta: string;
  /** On the piece that opens a tool call. */
  toolName?: string;
}

export interface BridgeNotice {
  notice: "builtin-tool-started" | "builtin-tool-denied" | "soft-denied" | "sendback" | "sendback-missed";
  toolName?: string;
}

/** What a child agent tells its parent. */
export interface ChildAgentEvent {
  source: "subagent" | "skill";
  /** The agent's role, or the skill's name. */
  role: string;
  /** The child's session; for a skill the session that called it. */
  sessionId: string;
  /** From 1. */
  depth: number;
  event: ChildInnerEvent;
}

export type ChildInnerEvent =
  | { type: "started"; data: Record<string, never> }
  | { type: "delta"; data: StreamedPiece }
  | { type: "assistant"; data: AssistantEventData }
  | { type: "tool"; data: ToolEventData }
  | { type: "model-fallback"; data: ModelFallback };

export interface BgUpdate {
  taskId: string;
  role: string;
  childSessionId: string;
  /** The beginning of the task's prompt. */
  digest: string;
  error?: string;
  status: "completed" | "failed" | "aborted";
  notify: BgTaskNotify;
  startedAt: number;
}
