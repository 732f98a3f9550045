import type { PendingConfirmation } from "./permissions";
import type { RunStateSnapshot } from "./run-state";
import type { EmitChildEvent } from "./tool";

/** A reference file of a skill, as far as its mode lets it be read. */
export interface ReferencePayload {
  /** Path, mode and line limit together. */
  key: string;
  path: string;
  mode: string;
  content: string;
}

/** A question of a skill that the author has not answered yet. */
export interface PendingUserAction {
  type: "ask_user";
  nodeId: string;
  question: string;
  choices?: string[];
  createdAt: number;
}

/** Where a skill's run stands, as it is stored. */
export interface SerializedSkillRunState {
  skill: string;
  /** Where the run stopped; absent when it finished. */
  currentNodeId?: string;
  completedNodeIds: string[];
  loadedReferenceKeys: string[];
  writtenArtifactIds: string[];
  pendingUserAction?: PendingUserAction;
  /** Node id to answer, in the order in which they were given. */
  userResponses?: Record<string, string>;
  resolvedReferences: ReferencePayload[];
}

export interface SkillRunState extends SerializedSkillRunState {
  /** By key, in memory only. */
  referenceCache: Map<string, ReferencePayload>;
}

export interface SkillArtifactRecord {
  id: string;
  type: string;
  title: string;
  content: string;
  tags: string[];
  runId?: string;
  /** The artifact that this one reviews. */
  reviewOf?: string;
}

/** What a skill's run is handed of earlier work. */
export interface SkillContext {
  runtime: { sessionId: string; runStatus: RunStateSnapshot["status"] };
  summary: string;
  artifacts: SkillArtifactRecord[];
  references: SkillArtifactRecord[];
  resolvedReferences: ReferencePayload[];
  referenceCache: Map<string, ReferencePayload>;
  skillRunState?: SkillRunState;
}

export interface SkillExecutionContext {
  sessionId: string;
  /** The author's request or answer. */
  input?: string;
  /** The project whose skills are looked up. */
  skillScope?: string;
  skillDepth?: number;
  skillContext?: SkillContext;
  abort?: AbortSignal;
  spawnDepth?: number;
  emitChildEvent?: EmitChildEvent;
  /** Set by the executor for the instruction that it is about to run. */
  suppressAllTools?: boolean;
  suppressSpawnAgent?: boolean;
  suppressWriteTools?: boolean;
}

export interface SkillExecutionResult {
  skill: string;
  /** Also when the run paused: the run state tells. */
  status: "completed";
  outputs: string[];
  checkpoints: string[];
  pendingConfirmations: PendingConfirmation[];
  /** Skills and agents that ran within. */
  nested: { skill: string; status: string }[];
  skillRunState?: SkillRunState;
}
