import type { PendingConfirmation } from "./permissions";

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

/** What a skill's run came to. */
export interface SkillRunReport {
  skill: string;
  /** Also when the run paused: the run state tells. */
  status: "completed";
  outputs: string[];
  checkpoints: string[];
  pendingConfirmations: PendingConfirmation[];
  /** Skills and agents that ran within. */
  nested: { skill: string; status: string }[];
}
