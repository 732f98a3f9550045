import type { AgentSession } from "@tessary/shared-contracts";
import type { ChapterChain } from "../contracts/chapter-chain";
import type { SubagentRuntime } from "../contracts/child-agents";
import type { RuntimeEventPump } from "../contracts/leader-event";
import type { GenerateFunction } from "../contracts/model-call";
import type { PermissionService } from "../contracts/permissions";
import type { SkillDefinition } from "../contracts/skill";
import type { SkillExecutionContext, SkillExecutionResult } from "../contracts/skill-run";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import type { RunStateStore } from "../runs/run-state-store";
import type { InMemoryArtifactStore } from "../skills/skill-context";
import type { SkillHooks } from "../skills/skill-hooks";
import type { SkillRegistry } from "../skills/skill-registry";

/**
 * What the operations of one workflow runtime share. A factory for each group of operations is given the parts, and the
 * runtime is put together from what they return.
 */
export interface RuntimeParts {
  /** The finished runtime, through which the groups reach each other. Factories run before it exists: ask when at work. */
  runtime(): WorkflowRuntime;
  generate: GenerateFunction;
  runState: RunStateStore;
  permission: PermissionService;
  /** Creates the sessions of children. */
  subagents: SubagentRuntime;
  /** For events that belong to no request of the window. Without a window they go nowhere. */
  sendRuntimeEvent: RuntimeEventPump;

  skillRegistry: SkillRegistry;
  /** Searched for skills and agent definitions after the project's own folders. */
  externalSkillRoots: readonly string[];
  artifactStore: InMemoryArtifactStore;
  /** Reads the skills of the session's project again, as they are on disk now. */
  syncSkillsForSession(session: AgentSession): Promise<ProjectSkills>;
  /** Runs a registered skill's steps. */
  runSkillWorkflow(skillName: string, context: SkillExecutionContext): Promise<SkillExecutionResult>;

  /** Without it no chapter can be written or read back. */
  chapterChain?: ChapterChain;
}

export interface ProjectSkills {
  /** The project's key in the skill registry. */
  scope: string;
  skills: SkillDefinition[];
}

/** Made by `createDelegation(parts)` in `delegation/delegation`. */
export interface Delegation
  extends Pick<
    WorkflowRuntime,
    "runSubagent" | "runSubagentBackground" | "runAgentWithExplicitSystem" | "setSessionParticipationGear"
  > {
  /** How a skill's steps call models, tools and agents. */
  skillHooks: Required<Omit<SkillHooks, "requestConfirmation">>;
}

/** Made by `createEventTurns(parts)` in `event-turns/event-turns`. */
export interface EventTurns extends Pick<WorkflowRuntime, "notifyLeaderChainCompleted" | "notifyLeaderEvent"> {
  /** Tells the leader, once it is idle, what waited for it. Every turn calls it at its end; it returns at once. */
  scheduleBgWakeFlush(sessionId: string): void;
}

/** Made by `createSessionHistory(parts)` in `history/session-history`. */
export type SessionHistory = Pick<
  WorkflowRuntime,
  | "loadSkillsForSession"
  | "listSkills"
  | "executeSkill"
  | "executeSkillByName"
  | "listContinuations"
  | "restoreContinuation"
  | "buildSkillContext"
  | "compactSession"
  | "manualCompactSession"
  | "createContinuationSnapshot"
>;

/** Made by `createChapterRuns(parts)` in `chapter-runs/chapter-runs`. */
export interface ChapterRuns
  extends Pick<
    WorkflowRuntime,
    "runChapterChain" | "getChainSnapshot" | "clearChainSnapshot" | "runBackfill" | "reExtractChapter"
  > {
  /** Lets go of the project's chapter run that the session holds, before the session is deleted. */
  releaseActiveChainGuardForSession(sessionId: string): void;
}
