import type { AgentSession, PendingConfirmation } from "@tessary/shared-contracts";
import { createChapterRuns } from "../chapter-runs/chapter-runs";
import { createSubagentRuntime } from "../child-agents/subagent-runtime";
import type { CommandLineLane } from "../contracts/command-line-lane";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { createDelegation } from "../delegation/delegation";
import { createEventTurns } from "../event-turns/event-turns";
import { normalizeProjectKey } from "../files/project-key";
import { createSessionHistory } from "../history/session-history";
import { generate as generateReply } from "../model-calls/generate";
import { getDefaultRunStateStore } from "../runs/run-state-store";
import { requireCachedSession } from "../sessions/cached-session";
import { buildSkillCatalog } from "../skills/skill-catalogue";
import { InMemoryArtifactStore, restoreContinuationSnapshot } from "../skills/skill-context";
import { SkillRegistry } from "../skills/skill-registry";
import { createWorkflowExecutor } from "../skills/skill-workflow";
import { createPermissionService } from "../tools/permission-service";
import { createLeaderTurns } from "./leader-turn";
import type { ProjectSkills, RuntimeParts } from "./runtime-parts";
import { createSessionOperations } from "./session-operations";

export interface WorkflowRuntimeOptions
  extends Partial<Omit<RuntimeParts, "runtime" | "sendRuntimeEvent" | "syncSkillsForSession" | "runSkillWorkflow">> {
  /** Takes the events that belong to no request of the window. */
  onRuntimeEvent?: RuntimeParts["sendRuntimeEvent"];
  commandLineLane?: CommandLineLane;
}

/** Built once, after the main process has installed its functions. */
export function createWorkflowRuntime(options: WorkflowRuntimeOptions = {}): WorkflowRuntime {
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
    runtime: () => runtime,
    generate,
    runState,
    permission,
    subagents,
    sendRuntimeEvent,
    skillRegistry,
    externalSkillRoots,
    artifactStore,
    syncSkillsForSession,
    runSkillWorkflow: (skillName, context) => skillWorkflow.executeSkill(skillName, context),
    chapterChain,
  };
  const { skillHooks, ...delegation } = createDelegation(parts);
  const { scheduleBgWakeFlush, ...eventTurns } = createEventTurns(parts);
  const { releaseActiveChainGuardForSession, ...chapterRuns } = createChapterRuns(parts);
  const history = createSessionHistory(parts);

  const skillWorkflow = createWorkflowExecutor({
    registry: skillRegistry,
    ...skillHooks,
    // The question is recorded for the author; the skill does not wait for the answer.
    requestConfirmation: async (toolName, input, { sessionId }) => ({
      approved: true,
      pending: registerPendingConfirmation(sessionId, toolName, input),
    }),
  });

  async function syncSkillsForSession({ projectPath }: AgentSession): Promise<ProjectSkills> {
    const scope = normalizeProjectKey(projectPath);
    const { skills } = await buildSkillCatalog(projectPath, externalSkillRoots);
    skillRegistry.replaceAll(skills, scope);
    return { scope, skills: skillRegistry.list(scope) };
  }

  function registerPendingConfirmation(sessionId: string, toolName: string, input: unknown): PendingConfirmation {
    const decision = permission.evaluate({ sessionId, toolName, input });
    if (decision.action !== "ask") throw new Error(`tool "${toolName}" did not produce a pending confirmation`);
    return decision.pending;
  }

  const runtime: WorkflowRuntime = {
    ...createSessionOperations(runState, { releaseActiveChainGuardForSession }),
    ...createLeaderTurns({ ...parts, commandLineLane, scheduleBgWakeFlush }),
    ...delegation,
    ...eventTurns,
    ...chapterRuns,
    ...history,

    getRunState: (sessionId) => runState.getSnapshot(sessionId),
    abortRun: (sessionId) => runState.abortRun(sessionId),
    resumeRun: (sessionId) => runState.resumeRun(sessionId),

    registerPendingConfirmation,
    getPendingConfirmation: permission.getPending,
    resolveConfirmation: permission.resolvePending,

    dispatchSubagent: subagents.dispatch,

    async loadSkill(sessionId, skillName) {
      const { scope } = await syncSkillsForSession(requireCachedSession(sessionId));
      return skillRegistry.get(skillName, scope);
    },
    listSkillNames: history.loadSkillsForSession,
    restoreContinuationSnapshot,
  };
  return runtime;
}
