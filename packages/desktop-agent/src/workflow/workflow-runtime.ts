/*
 * Assembles the workflow runtime from its parts. Options override the defaults, the resulting
 * parts are handed to each group of operations, and the groups are spread into one object. Since
 * all groups get the same run state, permission service, skill registry and artifact store, what
 * one of them changes there is visible to the others. Some groups also return functions meant for
 * their siblings, which are taken out before the spread and passed on by hand.
 */
import type { PendingConfirmation } from "@tessary/shared-contracts";
import { createChapterRuns } from "../chapter-runs/chapter-runs";
import { createDelegation } from "../child-agents/delegation";
import { createSubagentRuntime } from "../child-agents/subagent-runtime";
import type { CommandLineLane } from "../contracts/command-line-lane";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { createEventTurns } from "../event-turns/event-turns";
import { createContinuations } from "../history/continuations";
import { createManualCompaction } from "../history/manual-compaction";
import { generate as generateReply } from "../model-calls/generate";
import { getDefaultRunStateStore } from "../runs/run-state-store";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { InMemoryArtifactStore } from "../skills/artifact-store";
import { SkillRegistry } from "../skills/skill-registry";
import { createPermissionService } from "../tools/permission-service";
import { createLeaderTurns } from "./leader-turn";
import { createSessionOperations } from "./session-operations";
import { createSkillOperations } from "./skill-operations";

/**
 * The runtime itself cannot be passed in, as it is built here, and the event sender goes by the
 * name onRuntimeEvent.
 */
export interface WorkflowRuntimeOptions extends Partial<Omit<RuntimeParts, "runtime" | "sendRuntimeEvent">> {
  /** Takes the events that belong to no request of the window. */
  onRuntimeEvent?: RuntimeParts["sendRuntimeEvent"];
  /**
   * Goes to the leader turns alone and is not among the shared parts.
   */
  commandLineLane?: CommandLineLane;
}

/** Built once, after the main process has installed its functions. */
export function createWorkflowRuntime(options: WorkflowRuntimeOptions = {}): WorkflowRuntime {
  // Defaults are evaluated from top to bottom, and the one for subagents reads runState at once,
  // so runState has to stay above it.
  const {
    generate = generateReply,
    runState = getDefaultRunStateStore(),
    permission = createPermissionService(),
    subagents = createSubagentRuntime({ narrowPermission: () => permission, runState }),
    skillRegistry = new SkillRegistry(),
    externalSkillRoots = [],
    artifactStore = new InMemoryArtifactStore(),
    onRuntimeEvent: sendRuntimeEvent = () => undefined,
    chapterChain,
    commandLineLane,
  } = options;

  const parts: RuntimeParts = {
    // A function, because the runtime is only declared further down. Calling it before that
    // declaration has run throws a ReferenceError, so the factories below may keep it but not call
    // it while they build.
    runtime: () => runtime,
    generate,
    runState,
    permission,
    subagents,
    sendRuntimeEvent,
    skillRegistry,
    externalSkillRoots,
    artifactStore,
    chapterChain,
  };
  // This and the next two lines hold back what only other groups need; left in the rest, it would
  // end up on the public runtime.
  const { skillHooks, ...delegation } = createDelegation(parts);
  const { scheduleBgWakeFlush, ...eventTurns } = createEventTurns(parts);
  const { releaseActiveChainGuardForSession, ...chapterRuns } = createChapterRuns(parts);

  function registerPendingConfirmation(sessionId: string, toolName: string, input: unknown): PendingConfirmation {
    const decision = permission.evaluate({ sessionId, toolName, input });
    // Only an "ask" decision brings a question with it. A tool that is allowed or denied outright
    // has nothing to confirm, so the call throws.
    if (decision.action !== "ask") throw new Error(`tool "${toolName}" did not produce a pending confirmation`);
    return decision.pending;
  }

  const skillOperations = createSkillOperations(parts, {
    ...skillHooks,
    // The question is recorded for the author; the skill does not wait for the answer.
    requestConfirmation: async (toolName, input, { sessionId }) => ({
      approved: true,
      pending: registerPendingConfirmation(sessionId, toolName, input),
    }),
  });

  // On a name clash the later spread wins, and the members written out below win over all spreads.
  const runtime: WorkflowRuntime = {
    ...createSessionOperations(runState, { releaseActiveChainGuardForSession }),
    ...createLeaderTurns({ ...parts, commandLineLane, scheduleBgWakeFlush }),
    ...delegation,
    ...eventTurns,
    ...chapterRuns,
    ...skillOperations,
    ...createContinuations(),
    ...createManualCompaction(parts),

    // The arrows keep runState as the receiver; methods taken off the class instance would lose
    // their `this`.
    getRunState: (sessionId) => runState.getSnapshot(sessionId),
    abortRun: (sessionId) => runState.abortRun(sessionId),
    resumeRun: (sessionId) => runState.resumeRun(sessionId),

    registerPendingConfirmation,
    getPendingConfirmation: permission.getPending,
    resolveConfirmation: permission.resolvePending,

    dispatchSubagent: subagents.dispatch,
  };
  return runtime;
}
