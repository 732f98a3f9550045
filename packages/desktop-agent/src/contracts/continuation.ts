/*
 * Types for workflow state as restored beside compacted history, and as held live.
 */
import type { CompactedHistory, WorkflowState } from "@tessary/shared-contracts";
import type { SkillRunState } from "./skill-run";

/** A continuation taken apart. */
export interface RestoredContinuationSnapshot extends CompactedHistory {
  workflowState: WorkflowState;
}

/**
 * Takes the run state with `referenceCache`, a Map whose entries plain JSON would drop.
 */
export type LiveWorkflowState = WorkflowState<SkillRunState>;
