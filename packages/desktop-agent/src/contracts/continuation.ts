import type { CompactedHistory, WorkflowState } from "@tessary/shared-contracts";
import type { SkillRunState } from "./skill-run";

export type {
  CompactedHistory,
  ContinuationListEntry,
  ContinuationRecord,
  ContinuationSnapshot,
  NamedSkillResult,
  RestoredContinuation,
  WorkflowState,
} from "@tessary/shared-contracts";

/** A continuation taken apart. */
export interface RestoredContinuationSnapshot extends CompactedHistory {
  workflowState: WorkflowState;
}

export type LiveWorkflowState = WorkflowState<SkillRunState>;
