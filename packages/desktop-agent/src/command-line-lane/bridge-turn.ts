import type {
  BridgeNotice,
  GenerationUsage,
  ModelRef,
  PermissionMode,
  ThinkingControl,
} from "@tessary/shared-contracts";
import type { BridgeFaceEntry } from "../contracts/command-line-lane";
import type { ActiveSkill } from "../contracts/tool";
import type { WireMessage } from "./wire-messages";

/** One turn of the leader, as whoever runs the command-line agent gets it. */
export interface BridgeTurnRequest {
  modelRef: ModelRef;
  thinking?: ThinkingControl;
  system: string;
  messages: readonly WireMessage[];
  sessionKey: string;
  sessionId: string;
  projectDir: string;
  permissionMode: PermissionMode;
  face: readonly BridgeFaceEntry[];
  activeSkill?: ActiveSkill;
  /** The turn has to end with the tool that presents a result. */
  requirePresentResult: boolean;
  onDelta?: (delta: BridgeDelta) => void;
  onPhase: (phase: BridgePhase) => void;
  onToolCall: (call: BridgeToolCall) => void;
  signal: AbortSignal;
}

export interface BridgeDelta {
  type: "text" | "reasoning" | "tool";
  delta: string;
  toolName?: string;
}

export interface BridgePhase {
  /** "tool-started" is a tool of the bridge. */
  kind: "tool-started" | BridgeNotice["notice"];
  toolName?: string;
  stepIndex?: number;
}

/** A finished call of a bridge tool. */
export type BridgeToolCall = { toolId: string; arguments?: unknown } & (
  | { ok: true; output?: string; metadata?: Record<string, unknown> }
  | { ok: false; error?: string }
);

export interface BridgeTurnReply {
  text: string;
  usage?: GenerationUsage;
}

export type RunBridgeTurn = (request: BridgeTurnRequest) => Promise<BridgeTurnReply>;
