import type {
  BehaviorMode,
  ContextState,
  ContextUsage,
  PermissionMode,
  PinnedContextItem,
  SessionMessage,
  StreamedPiece,
  ThinkingKind,
} from "@tessary/shared-contracts";
import type { GenerateFunction } from "./model-call";
import type { ToolContext, ToolDefinition } from "./tool";

/** One turn of one agent. The loop stores nothing itself: whatever it produces goes through the callbacks. */
export interface LoopOptions
  extends Pick<ToolContext, "skillExecutor" | "spawnDepth" | "emitChildEvent" | "emitChainEvent" | "emitConfirmation"> {
  sessionId: string;
  projectPath: string;
  /** The history before this run. */
  messages: readonly SessionMessage[];
  /** Without the section on tools, which the loop appends. */
  systemPrompt: string;
  /** The candidates; permission mode and active skill decide what the model sees of them. */
  tools: readonly ToolDefinition[];
  maxSteps: number;
  generate: GenerateFunction;
  abort: AbortSignal;
  onMessage?: (message: SessionMessage) => void;
  /** Without it the model's answers are not streamed. */
  emitDelta?: (piece: StreamedPiece) => void;
  onContextUsage?: (usage: ContextUsage) => void;
  onCompaction?: (compactedCount: number) => void;
  onContextStateUpdate?: (state: ContextState) => void;
  contextState?: ContextState;
  pinnedContext?: readonly PinnedContextItem[];
  contextWindowTokens?: number;
  redlinePercent?: number;
  thinkingKind?: ThinkingKind;
  permissionMode?: PermissionMode;
  behaviorMode?: BehaviorMode;
}
