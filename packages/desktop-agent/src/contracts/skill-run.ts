import type { ReferencePayload, SerializedSkillRunState, SkillRunReport } from "@tessary/shared-contracts";
import type { RunStateSnapshot } from "./run-state";
import type { EmitChildEvent } from "./tool";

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

export interface SkillExecutionResult extends SkillRunReport {
  skillRunState?: SkillRunState;
}
