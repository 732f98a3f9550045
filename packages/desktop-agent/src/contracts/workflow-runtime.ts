import type {
  AgentSession,
  BehaviorMode,
  BrokenOffRun,
  CompactedHistory,
  CompactionAnswer,
  ContinuationListEntry,
  ContinuationSnapshot,
  MessageAttachment,
  NamedSkillResult,
  NewSession,
  ParticipationGear,
  ParticipationOptions,
  PendingConfirmation,
  PermissionMode,
  ResolvedConfirmation,
  RestoredContinuation,
  ReviewedDraft,
  RuntimeEventPayload,
  SessionListEntry,
  SessionMessage,
  SkillListEntry,
  SkillRequest,
  SystemMessageKind,
  TruncationResult,
} from "@tessary/shared-contracts";
import type { BgTaskHandle } from "./background-task";
import type {
  ActiveChapterRun,
  BackfillResult,
  ChainRunOptions,
  ChainRunSummary,
  ReExtractResult,
  RunSnapshot,
} from "./chapter-chain";
import type {
  RunBackgroundSubagentOptions,
  RunPromptFileAgentOptions,
  RunSubagentOptions,
  SubagentDispatch,
  SubagentDispatchResult,
} from "./child-agents";
import type { LiveWorkflowState, RestoredContinuationSnapshot } from "./continuation";
import type { ChainCompletedPayload, LeaderEventInput } from "./leader-event";
import type { RunCheckpoint, RunStateSnapshot } from "./run-state";
import type { SkillDefinition } from "./skill";
import type { SkillContext, SkillExecutionContext, SkillExecutionResult, SkillRunState } from "./skill-run";

/**
 * The one object of the main process through which agents work. Operations that need a session find it in the session
 * cache.
 */
export interface WorkflowRuntime {
  createSession(input: NewSession): AgentSession;
  /** With a project path also a session that has to be read from that project's files, and none of another project. */
  getSession(sessionId: string, projectPath?: string): AgentSession | undefined;
  /** The three settings are refused, with false, while the session runs. */
  setSessionPermissionMode(sessionId: string, mode: PermissionMode): boolean;
  setSessionBehaviorMode(sessionId: string, mode: BehaviorMode): boolean;
  setSessionParticipationGear(sessionId: string, gear: ParticipationGear, options?: ParticipationOptions): boolean;
  listSessions(projectPath?: string): { sessions: SessionListEntry[] };
  deleteSession(sessionId: string, projectPath?: string): boolean;
  /** Takes a message and all that follow it out of the conversation. */
  truncateSessionFromMessage(sessionId: string, messageId: string): TruncationResult;

  getRunState(sessionId: string): RunStateSnapshot | undefined;
  abortRun(sessionId: string): boolean;
  resumeRun(sessionId: string): RunCheckpoint | undefined;
  /** Gives up a paused chapter run. */
  clearChainSnapshot(sessionId: string): boolean;
  getChainSnapshot(sessionId: string): RunSnapshot | undefined;
  /**
   * Puts the author's words into the text that the session's run waits with. Throws when none waits, or the disk refuses.
   */
  correctWaitingText(projectPath: string, draft: ReviewedDraft): void;
  /**
   * The project's last chapter run, if it has not come to its end. One that had waited for the author waits for them again.
   */
  takeUpLastRun(projectPath: string, hasSession: (sessionId: string) => boolean): BrokenOffRun | undefined;
  /** Whose chapter run holds the project, at work or paused. */
  getActiveChapterRun(projectPath: string): ActiveChapterRun | undefined;

  registerPendingConfirmation(sessionId: string, toolName: string, input: unknown): PendingConfirmation;
  getPendingConfirmation(sessionId: string): PendingConfirmation | undefined;
  resolveConfirmation(sessionId: string, callId: string, approved: boolean): ResolvedConfirmation;

  dispatchSubagent(input: SubagentDispatch): Promise<SubagentDispatchResult>;
  runSubagent(
    parentSessionId: string,
    role: string,
    prompt: string,
    options?: RunSubagentOptions,
  ): Promise<{ content: string }>;
  /** Returns as soon as the child has started. */
  runSubagentBackground(
    parentSessionId: string,
    role: string,
    prompt: string,
    options?: RunBackgroundSubagentOptions,
  ): BgTaskHandle;
  /** A child whose prompts stand in the role's prompt file. */
  runAgentWithExplicitSystem(
    parentSessionId: string,
    role: string,
    variables: Readonly<Record<string, string>>,
    options?: RunPromptFileAgentOptions,
  ): Promise<{ content: string }>;

  runChapterChain(
    parentSessionId: string,
    initialArtifacts: Readonly<Record<string, unknown>>,
    options?: ChainRunOptions,
  ): Promise<ChainRunSummary>;
  /** Reads chapters that were written before there was any world state. */
  runBackfill(parentSessionId: string, options?: { abort?: AbortSignal }): Promise<BackfillResult>;
  /** Reads one chapter back into the story's ledgers as it stands on disk. */
  reExtractChapter(
    parentSessionId: string,
    options: { chapterId: string; abort?: AbortSignal },
  ): Promise<ReExtractResult>;

  /** The skill as it is on disk now. */
  loadSkill(sessionId: string, skillName: string): Promise<SkillDefinition | undefined>;
  loadSkillsForSession(sessionId: string): Promise<string[]>;
  listSkills(projectPath: string): Promise<SkillListEntry[]>;
  executeSkill(skillName: string, context: SkillExecutionContext): Promise<SkillExecutionResult>;
  /** The same as `loadSkillsForSession`. */
  listSkillNames(sessionId: string): Promise<string[]>;
  /** Loads a skill that the author named and records where the session stood; its workflow does not run. */
  executeSkillByName(sessionId: string, skillName: string, request?: SkillRequest): Promise<NamedSkillResult>;

  listContinuations(sessionId: string): ContinuationListEntry[];
  restoreContinuation(sessionId: string, continuationId: string): RestoredContinuation;
  buildSkillContext(
    sessionId: string,
    skillName: string,
    artifactIds?: readonly string[],
    referenceIds?: readonly string[],
  ): SkillContext;
  buildSkillContext(sessionId: string, artifactIds?: readonly string[], referenceIds?: readonly string[]): SkillContext;
  /** A quick cut without a model; the session stays as it is. */
  compactSession(sessionId: string, preserveLast?: number, skillRunState?: SkillRunState): CompactedHistory;
  /** Summarises the older part of an idle session for good. */
  manualCompactSession(sessionId: string, options?: { windowTokens?: number }): Promise<CompactionAnswer>;
  createContinuationSnapshot(sessionId: string, workflowState: LiveWorkflowState): ContinuationSnapshot;
  restoreContinuationSnapshot(snapshot: ContinuationSnapshot): RestoredContinuationSnapshot;

  /** One turn of the leader without events. */
  sendMessage(input: LeaderTurnInput): Promise<{ messages: SessionMessage[] }>;
  /** One turn of the leader. A failure is told as an event and also fails the call. */
  streamMessage(input: StreamedTurnInput): Promise<void>;

  /** True when the leader has reported. */
  notifyLeaderChainCompleted(sessionId: string, payload: ChainCompletedPayload): Promise<boolean>;
  /** True when the leader has reported, or will once it is idle. */
  notifyLeaderEvent(sessionId: string, input: LeaderEventInput): Promise<boolean>;
}

/** What tools and the run loop see of the runtime. */
export type SkillExecutor = Pick<
  WorkflowRuntime,
  | "loadSkill"
  | "listSkillNames"
  | "runSubagent"
  | "runSubagentBackground"
  | "runAgentWithExplicitSystem"
  | "runChapterChain"
  | "getChainSnapshot"
  | "clearChainSnapshot"
  | "runBackfill"
>;

export interface LeaderTurnInput {
  sessionId: string;
  /** The author's own text, or the message of an event. */
  content: string;
  attachments?: readonly MessageAttachment[];
  abortSignal: AbortSignal;
}

export interface StreamedTurnInput extends LeaderTurnInput {
  sendEvent: (event: RuntimeEventPayload) => void;
  /** Only of a turn that tells the leader of an event. */
  messageKind?: SystemMessageKind;
}
