import type {
  BalancedAskCategory,
  BehaviorMode,
  ModelRef,
  ParticipationGear,
  PermissionMode,
  SessionListEntry,
} from "@tessary/shared-contracts";
import type { EscalateFindingsEntry } from "../../agent-panel/escalate-findings";
import type {
  AgentMessage,
  BgTaskEntry,
  BridgeNotice,
  ChainRunState,
  ChainTimeline,
  ModelFallbackNotice,
  SessionContextUsage,
} from "../../agent-panel/records";
import { withoutKey } from "../keyed-records";

/** Whether a conversation is at work, also one that is not in view. */
export interface AgentRunRecord {
  sessionId: string;
  phase: "idle" | "running" | "error";
  /** As the main process names it. */
  projectPath?: string;
  /** The chapter run's node or the child agent that is at work. */
  activity?: string;
  /** "child" for a child agent beside the conversation. */
  sessionRole?: string;
  updatedAt: number;
}

/** The author's settings of a conversation. Without one in view, those that the next one begins with. */
export interface SessionModeFields {
  agentMode: PermissionMode;
  agentBehaviorMode: BehaviorMode;
  agentParticipationGear: ParticipationGear;
  agentBalancedAskCategories: readonly BalancedAskCategory[];
  agentTrustAdjudication: boolean;
}

/** The conversation in view. */
export interface SessionViewFields {
  /** None before the first message of a new conversation. */
  agentSessionId: string | null;
  agentMessages: AgentMessage[];
  /** The last message that the leader knows only from a summary. */
  agentSummarizedThrough: string | undefined;
  /** A child agent's session is only looked at. */
  agentViewReadonly: boolean;
  agentViewSessionRole: "primary" | "child" | "fork" | null;
  /** Where a child agent's session leads back to. */
  agentParentSessionId: string | null;
  activeSessionRunning: boolean;
  sessionSwitching: boolean;
  /** A message, or the key of a text, which ": " and a detail may follow. `errorText` reads it. */
  agentError: string | null;
  /** The author asked for a new conversation, and none exists yet. */
  draftSession: boolean;
}

/** What is known of each conversation beyond its messages, by session id. */
export interface SessionMaps {
  agentRunStates: Record<string, AgentRunRecord>;
  chainRunBySession: Record<string, ChainRunState>;
  chainTimelineBySession: Record<string, ChainTimeline>;
  escalateFindingsBySession: Record<string, EscalateFindingsEntry>;
  /** The last five, as are the notices of the command-line agent's bridge. */
  modelFallbackNotices: Record<string, ModelFallbackNotice[]>;
  bridgeNoticesBySession: Record<string, BridgeNotice[]>;
  activeModelBySession: Record<string, ModelRef>;
  runOutcomeBySession: Record<string, "ok" | "aborted" | "error">;
  contextUsageBySession: Record<string, SessionContextUsage>;
}

export interface SessionStateFields extends SessionModeFields, SessionViewFields, SessionMaps {
  /** The open project's conversations, newest first. */
  agentSessions: SessionListEntry[];
  /** The session whose chapter run a project shows, by `normalizeProjectPathForCompare`. */
  chainRunAnchorByProject: Record<string, string>;
  /** The open project's child agents, by child session id. */
  bgTasksByChildSession: Record<string, BgTaskEntry>;
  /** When it moves, the answer that is being written shows its whole text at once. */
  streamRevealTick: number;
}

export const NO_SESSION = {
  agentSessionId: null,
  agentMessages: [],
  agentSummarizedThrough: undefined,
  agentViewReadonly: false,
  agentViewSessionRole: null,
  agentParentSessionId: null,
  activeSessionRunning: false,
} satisfies Partial<SessionViewFields>;

/** No conversation, and none asked for. */
export const BLANK_VIEW = {
  ...NO_SESSION,
  sessionSwitching: false,
  agentError: null,
  draftSession: false,
} satisfies SessionViewFields;

export const emptySessionMaps = (): SessionMaps => ({
  agentRunStates: {},
  chainRunBySession: {},
  chainTimelineBySession: {},
  escalateFindingsBySession: {},
  modelFallbackNotices: {},
  bridgeNoticesBySession: {},
  activeModelBySession: {},
  runOutcomeBySession: {},
  contextUsageBySession: {},
});

/** The maps without what the conversation's last run left there. */
export const withoutLastRun = (maps: SessionMaps, sessionId: string) => ({
  modelFallbackNotices: withoutKey(maps.modelFallbackNotices, sessionId),
  bridgeNoticesBySession: withoutKey(maps.bridgeNoticesBySession, sessionId),
  activeModelBySession: withoutKey(maps.activeModelBySession, sessionId),
  runOutcomeBySession: withoutKey(maps.runOutcomeBySession, sessionId),
  contextUsageBySession: withoutKey(maps.contextUsageBySession, sessionId),
});

export const withoutSession = (maps: SessionMaps, sessionId: string): SessionMaps => ({
  ...withoutLastRun(maps, sessionId),
  agentRunStates: withoutKey(maps.agentRunStates, sessionId),
  chainRunBySession: withoutKey(maps.chainRunBySession, sessionId),
  chainTimelineBySession: withoutKey(maps.chainTimelineBySession, sessionId),
  escalateFindingsBySession: withoutKey(maps.escalateFindingsBySession, sessionId),
});
