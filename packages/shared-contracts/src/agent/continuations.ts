import type { AgentSession } from "./agent-session";
import type { SessionMessage } from "./session-message";
import type { SerializedSkillRunState, SkillRunReport } from "./skill-runs";

/** A conversation cut down to a summary and its last messages. */
export interface CompactedHistory {
  sessionId: string;
  summary: string;
  tail: SessionMessage[];
}

/** Where the skill of a session stood. */
export interface WorkflowState<RunState = SerializedSkillRunState> {
  activeSkill?: string;
  checkpoints: string[];
  skillRunState?: RunState;
}

/** Enough of a session to go on from in a fork. */
export interface ContinuationSnapshot {
  sessionId: string;
  compacted: CompactedHistory;
  workflowState: WorkflowState;
}

export interface ContinuationRecord {
  continuationId: string;
  sessionId: string;
  createdAt: number;
  snapshot: ContinuationSnapshot;
}

export interface ContinuationListEntry extends Omit<ContinuationRecord, "snapshot"> {
  summary: string;
  workflowState: WorkflowState;
}

export interface RestoredContinuation {
  sourceSessionId: string;
  continuationId: string;
  /** The new fork. */
  session: AgentSession;
  summary: string;
  tail: SessionMessage[];
  workflowState: WorkflowState;
}

/** A skill that the author called by name: its text, and where the session stood. */
export interface NamedSkillResult extends SkillRunReport {
  continuation: ContinuationSnapshot & { continuationId: string };
}
