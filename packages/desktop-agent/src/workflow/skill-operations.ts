/*
 * Gives the runtime's callers a project's skills: names, full definitions, execution and the
 * context a skill starts with. The operations that take a session first rebuild the catalogue from
 * disk and put it into the shared registry under that project's scope, then look things up in that
 * scope. Executing by name renders the skill's text and records a continuation, while plain
 * execution goes through the workflow executor. Building a context reads the run state and the
 * session's stored skill state without touching the registry.
 */
import { randomUUID } from "node:crypto";
import type { AgentSession } from "@tessary/shared-contracts";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import { normalizeProjectKey } from "../files/project-key";
import { continuationSnapshotOf } from "../history/continuations";
import type { RuntimeParts } from "../runtime/runtime-parts";
import { requireCachedSession } from "../sessions/cached-session";
import { persistContinuation } from "../sessions/continuation-files";
import { getSession } from "../sessions/session-store";
import { buildSkillCatalog } from "../skills/skill-catalogue";
import { buildSkillContext } from "../skills/skill-context";
import type { SkillHooks } from "../skills/skill-hooks";
import { renderSkillPayload } from "../skills/skill-payload";
import { restoreSkillRunState } from "../skills/skill-run-state";
import { createWorkflowExecutor } from "../skills/skill-workflow";

/**
 * The compare getter returns a function bound to its collator, so it can be handed to sort on its
 * own.
 */
const byName = new Intl.Collator().compare;

type SkillOperations = Pick<
  WorkflowRuntime,
  | "loadSkill"
  | "loadSkillsForSession"
  | "listSkillNames"
  | "listSkills"
  | "executeSkill"
  | "executeSkillByName"
  | "buildSkillContext"
>;

/** The skills of a project as the runtime's callers see them. */
export function createSkillOperations(parts: RuntimeParts, hooks: SkillHooks): SkillOperations {
  const { artifactStore, externalSkillRoots, runState, skillRegistry } = parts;
  const skillWorkflow = createWorkflowExecutor({ registry: skillRegistry, ...hooks });

  /** Each operation reads the skills anew: the author may have changed one since the last. */
  async function syncSkillsForSession({ projectPath }: AgentSession) {
    // The key keeps the skills of different projects apart in the one registry, so every later
    // lookup must use this same scope.
    const scope = normalizeProjectKey(projectPath);
    const { skills } = await buildSkillCatalog(projectPath, externalSkillRoots);
    // Replaces the whole scope, so a skill that was deleted from disk also disappears here.
    skillRegistry.replaceAll(skills, scope);
    return { scope, skills: skillRegistry.list(scope) };
  }

  const loadSkill: WorkflowRuntime["loadSkill"] = async (sessionId, skillName) => {
    const { scope } = await syncSkillsForSession(requireCachedSession(sessionId));
    return skillRegistry.get(skillName, scope);
  };

  async function skillNames(sessionId: string): Promise<string[]> {
    const { skills } = await syncSkillsForSession(requireCachedSession(sessionId));
    return skills.map(({ name }) => name).sort(byName);
  }

  return {
    loadSkill,
    loadSkillsForSession: skillNames,
    listSkillNames: skillNames,

    // Answers for a project without needing a session, and leaves the registry as it was.
    async listSkills(projectPath) {
      const { skills } = await buildSkillCatalog(projectPath, externalSkillRoots);
      return skills.map(({ name, description, location, format, source }) => {
        return { name, description, location, format, source, capabilities: [] };
      });
    },

    async executeSkill(skillName, context) {
      const session = getSession(context.sessionId);
      // Without a session in memory there is no project to read skills from, so the registry is
      // used as it stands and the context keeps whatever scope it came with.
      if (!session) return skillWorkflow.executeSkill(skillName, context);
      const { scope } = await syncSkillsForSession(session);
      // A scope already in the context wins; the project's own only fills the gap.
      return skillWorkflow.executeSkill(skillName, { ...context, skillScope: context.skillScope ?? scope });
    },

    async executeSkillByName(sessionId, skillName, request = {}) {
      const session = requireCachedSession(sessionId);
      const skill = await loadSkill(sessionId, skillName);
      if (!skill) throw new Error(`skill "${skillName}" not found`);

      // A request that is a plain string carries no ids, so nothing is attached for it.
      const { artifactIds = [], referenceIds = [] } = typeof request === "string" ? {} : request;
      for (const id of [...artifactIds, ...referenceIds]) artifactStore.attachToRun(id, sessionId);

      // The workflow executor is not involved here: "completed" means that the skill's text was
      // rendered, and the snapshot names the skill as active.
      const snapshot = continuationSnapshotOf(session, { activeSkill: skill.name, checkpoints: [] });
      const continuationId = randomUUID();
      // The stored record and the returned continuation share one id, by which the two can be
      // matched later.
      persistContinuation(session.projectPath, { continuationId, sessionId, createdAt: Date.now(), snapshot });
      return {
        skill: skill.name,
        status: "completed",
        outputs: [renderSkillPayload(skill)],
        checkpoints: [],
        pendingConfirmations: [],
        nested: [],
        continuation: { ...snapshot, continuationId },
      };
    },

    buildSkillContext(
      sessionId: string,
      first?: string | readonly string[],
      second?: readonly string[],
      third?: readonly string[],
    ) {
      // Two call shapes share these parameters. ("outline", ["a1"], ["r1"]) and (["a1"], ["r1"])
      // both request a1 and refer to r1; in the second shape the third argument is ignored.
      const isForSkill = typeof first === "string";
      const [requestedArtifactIds, referenceArtifactIds] = isForSkill ? [second, third] : [first, second];
      const run = runState.getSnapshot(sessionId);
      const stored = getSession(sessionId)?.skillRunState;
      // Stored state is restored only for the skill it belongs to. With "outline" stored, asking
      // for "review" or for no skill leaves the state and both reference fields below undefined.
      const skillRunState = isForSkill && stored?.skill === first ? restoreSkillRunState(stored) : undefined;
      return buildSkillContext({
        sessionId,
        runStatus: run?.status ?? "idle",
        recentSummary: run?.checkpoint && `Checkpoint: ${run.checkpoint.stage}`,
        requestedArtifactIds,
        referenceArtifactIds,
        artifactStore,
        skillRunState,
        resolvedReferences: skillRunState?.resolvedReferences,
        referenceCache: skillRunState?.referenceCache,
      });
    },
  };
}
