import type { ChapterChain } from "../contracts/chapter-chain";
import type { SubagentRuntime } from "../contracts/child-agents";
import type { RuntimeEventPump } from "../contracts/leader-event";
import type { GenerateFunction } from "../contracts/model-call";
import type { PermissionService } from "../contracts/permissions";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import type { RunStateStore } from "../runs/run-state-store";
import type { InMemoryArtifactStore } from "../skills/artifact-store";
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

  /** Without it no chapter can be written or read back. */
  chapterChain?: ChapterChain;
}

/** Made by `createDelegation(parts)` in `child-agents/delegation`. */
export interface Delegation
  extends Pick<WorkflowRuntime, "runSubagent" | "runSubagentBackground" | "runAgentWithExplicitSystem"> {
  /** How a skill's steps call models, tools and agents. */
  skillHooks: Required<Omit<SkillHooks, "requestConfirmation">>;
}

/** Made by `createEventTurns(parts)` in `event-turns/event-turns`. */
export interface EventTurns extends Pick<WorkflowRuntime, "notifyLeaderChainCompleted" | "notifyLeaderEvent"> {
  /** Tells the leader, once it is idle, what waited for it. Every turn calls it at its end; it returns at once. */
  scheduleBgWakeFlush(sessionId: string): void;
}

/** Made by `createChapterRuns(parts)` in `chapter-runs/chapter-runs`. */
export interface ChapterRuns
  extends Pick<
    WorkflowRuntime,
    | "runChapterChain"
    | "getChainSnapshot"
    | "getActiveChapterRun"
    | "clearChainSnapshot"
    | "correctWaitingText"
    | "takeUpLastRun"
    | "runBackfill"
    | "reExtractChapter"
  > {
  /** Lets go of the project's chapter run that the session holds, before the session is deleted. */
  releaseActiveChainGuardForSession(sessionId: string): void;
}
