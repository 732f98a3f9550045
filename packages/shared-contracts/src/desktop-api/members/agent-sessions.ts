import type {
  AgentMessageAnswer,
  AgentMessageRequest,
  AgentRunRefusal,
  NewSession,
  SkillRequest,
} from "../../agent/agent-requests";
import type {
  AgentSession,
  BehaviorMode,
  CompactionAnswer,
  ParticipationOptions,
  SessionListEntry,
  TruncationResult,
} from "../../agent/agent-session";
import type { BgTaskRecord } from "../../agent/background-task";
import type { ContinuationListEntry, NamedSkillResult, RestoredContinuation } from "../../agent/continuations";
import type { ConversationProposals } from "../../agent/conversation-proposals";
import type { ParticipationGear } from "../../agent/participation";
import type { PermissionMode, ResolvedConfirmation } from "../../agent/permissions";
import type { SkillListEntry, SkillPackageEntry } from "../../agent/skill-lists";
import type { AgentStreamEvent } from "../../agent/stream-events";
import { push, request } from "../member-kinds";

/** Agent sessions. */
export const agentSessionsMembers = {
  createAgentSession: request("agent:create-session").as<(input: NewSession) => AgentSession>(),
  getAgentSession: request("agent:get-session").as<(id: string, projectPath: string) => AgentSession | null>(),
  setAgentSessionMode:
    request("agent:set-session-mode").as<
      (sessionId: string, projectPath: string, mode: PermissionMode) => { ok: boolean }
    >(),
  setAgentSessionBehaviorMode: request("agent:set-session-behavior-mode").as<
    (sessionId: string, projectPath: string, behaviorMode: BehaviorMode) => { ok: boolean }
  >(),
  setAgentSessionParticipationGear: request("agent:set-session-participation-gear").as<
    (sessionId: string, projectPath: string, gear: ParticipationGear, options?: ParticipationOptions) => { ok: boolean }
  >(),
  listAgentSessions:
    request("agent:list-sessions").as<
      (projectPath: string, opts?: { includeAllRoles?: boolean }) => { sessions: SessionListEntry[] }
    >(),
  listAgentBgTasks: request("agent:bg-tasks").as<(projectPath?: string) => { tasks: BgTaskRecord[] }>(),
  deleteAgentSession: request("agent:delete-session").as<(id: string, projectPath: string) => boolean>(),
  truncateAgentSession:
    request("agent:truncate-session").as<(sessionId: string, messageId: string) => TruncationResult>(),
  streamAgentMessage: request("agent:stream-message").as<(input: AgentMessageRequest) => AgentMessageAnswer>(),
  resolveAgentConfirmation:
    request("agent:resolve-confirmation").as<
      (sessionId: string, callId: string, approved: boolean) => ResolvedConfirmation
    >(),
  listAgentSkills: request("agent:list-skills").as<(projectPath: string) => SkillListEntry[]>(),
  executeAgentSkill:
    request("agent:execute-skill").as<
      (sessionId: string, skillName: string, request?: SkillRequest) => NamedSkillResult | AgentRunRefusal
    >(),
  listAgentContinuations: request("agent:list-continuations").as<(sessionId: string) => ContinuationListEntry[]>(),
  restoreAgentContinuation:
    request("agent:restore-continuation").as<(sessionId: string, continuationId: string) => RestoredContinuation>(),
  abortAgentRun: request("agent:abort-run").as<(sessionId: string) => boolean>(),
  compactAgentSession: request("agent:compact-session").as<(sessionId: string) => CompactionAnswer>(),
  /** All of it, at every change: what the window has not handed over is gone with it. */
  keepAgentProposals:
    request("agent:keep-proposals").as<
      (projectPath: string, sessionId: string, proposals: ConversationProposals) => void
    >(),
  /** By conversation. */
  listAgentProposals:
    request("agent:list-proposals").as<(projectPath: string) => Record<string, ConversationProposals>>(),
  listSkillPackages: request("agent:list-skill-packages").as<(projectPath: string) => SkillPackageEntry[]>(),
  setPackageEnabled:
    request("agent:set-package-enabled").as<(packageName: string, enabled: boolean) => { ok: boolean }>(),
  setSkillEnabled:
    request("agent:set-skill-enabled").as<
      (packageName: string, skillName: string, enabled: boolean) => { ok: boolean }
    >(),
  onAgentStreamEvent: push("agent:stream-event").as<AgentStreamEvent>(),
};
