import type {
  BehaviorMode,
  BridgeNotice,
  ModelRef,
  PermissionMode,
  SessionMessage,
  StreamedPiece,
  ThinkingControl,
} from "@tessary/shared-contracts";
import type { ActiveSkill, ToolDefinition } from "./tool";

/** A tool as the command-line agent sees it. */
export interface BridgeFaceEntry {
  name: string;
  description: string;
  /** JSON Schema. */
  inputSchema: unknown;
}

/**
 * Whether a leader's turn runs on the command-line agent, which then uses the system's tools through the bridge.
 * "rejected" fails the turn with the error that asks for the author's consent.
 */
export type BridgeLaneDecision =
  | { kind: "off"; reason: string }
  | { kind: "rejected"; error: Error }
  | { kind: "bridge" };

export interface BridgeTurnOptions {
  sessionId: string;
  projectPath: string;
  messages: readonly SessionMessage[];
  /** Without tool descriptions: the agent learns the tools through the bridge. */
  systemPrompt: string;
  /** The project's settings as text; they travel ahead of the messages, like the summary. */
  pinnedContent?: string;
  /** Stands for the messages that were compacted away. */
  compactedSummary?: string;
  /** The skill called last in the conversation: it bounds the tools and what they may change. */
  activeSkill?: ActiveSkill;
  tools: readonly ToolDefinition[];
  face?: readonly BridgeFaceEntry[];
  taskType?: string;
  modelRef?: ModelRef;
  thinking?: ThinkingControl;
  sessionKey: string;
  permissionMode?: PermissionMode;
  behaviorMode?: BehaviorMode;
  abort: AbortSignal;
  onMessage: (message: SessionMessage) => void;
  emitDelta?: (piece: StreamedPiece) => void;
  onNotice?: (notice: BridgeNotice) => void;
}

/** The command-line agent as a second way to run a leader's turn. Without one every turn takes the run loop. */
export interface CommandLineLane {
  resolveAgyBridgeDialogueLane(input: {
    tools: readonly ToolDefinition[];
    permissionMode: PermissionMode;
    modelRef?: ModelRef;
  }): BridgeLaneDecision;
  buildBridgeFaceEntries(tools: readonly ToolDefinition[], permissionMode: PermissionMode): BridgeFaceEntry[];
  runBridgeExecutor(options: BridgeTurnOptions): Promise<SessionMessage[]>;
}
