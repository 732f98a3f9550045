/*
 * Answers requests about skills: which there are, running one, loading one by name, and gathering
 * the context for one. A known session's skills are synced before their names are listed or a
 * workflow runs, while listing for a project needs no session. Loading by name also records a
 * continuation, from which a fork can start later. A run state kept on the session is handed on
 * only to the skill it belongs to.
 */
import { randomUUID } from "node:crypto";
import { requireCachedSession } from "../sessions/cached-session";
import { persistContinuation } from "../sessions/continuations";
import { getSession } from "../sessions/session-store";
import { buildSkillCatalog } from "../skills/skill-catalogue";
import { buildSkillContext } from "../skills/skill-context";
import { renderSkillPayload } from "../skills/skill-payload";
import { restoreSkillRunState } from "../skills/skill-run-state";
import type { RuntimeParts, SessionHistory } from "../workflow/runtime-parts";
import { continuationSnapshotOf } from "./continuations";

const byName = new Intl.Collator().compare;

type SkillRequests = Pick<
  SessionHistory,
  "loadSkillsForSession" | "listSkills" | "executeSkill" | "executeSkillByName" | "buildSkillContext"
>;

export function createSkillRequests(parts: RuntimeParts): SkillRequests {
  const { artifactStore, runState } = parts;
  return {
    async loadSkillsForSession(sessionId) {
      const { skills } = await parts.syncSkillsForSession(requireCachedSession(sessionId));
      return skills.map(({ name }) => name).sort(byName);
    },

    async listSkills(projectPath) {
      const { skills } = await buildSkillCatalog(projectPath, parts.externalSkillRoots);
      return skills.map(({ name, description, location, format, source }) => {
        return { name, description, location, format, source, capabilities: [] };
      });
    },

    async executeSkill(skillName, context) {
      const session = getSession(context.sessionId);
      // An unknown session cannot be synced, so the workflow gets the context just as it came.
      if (!session) return parts.runSkillWorkflow(skillName, context);
      const { scope } = await parts.syncSkillsForSession(session);
      // A scope given by the caller goes before the one just synced.
      return parts.runSkillWorkflow(skillName, { ...context, skillScope: context.skillScope ?? scope });
    },

    async executeSkillByName(sessionId, skillName, request = {}) {
      const session = requireCachedSession(sessionId);
      const skill = await parts.runtime().loadSkill(sessionId, skillName);
      // Checked before anything is attached or stored, so an unknown name leaves no continuation
      // behind.
      if (!skill) throw new Error(`skill "${skillName}" not found`);

      // A plain text names no artifacts, so both lists are empty then.
      const { artifactIds = [], referenceIds = [] } = typeof request === "string" ? {} : request;
      for (const id of [...artifactIds, ...referenceIds]) artifactStore.attachToRun(id, sessionId);

      const snapshot = continuationSnapshotOf(session, { activeSkill: skill.name, checkpoints: [] });
      const continuationId = randomUUID();
      // Stored before the answer goes out, so that its continuationId already has a record.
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
      // With a skill name in front, the two lists move one place back: (id, "outline", a, b) and
      // (id, a, b) both request a and refer to b.
      const isForSkill = typeof first === "string";
      const [requestedArtifactIds, referenceArtifactIds] = isForSkill ? [second, third] : [first, second];
      const run = runState.getSnapshot(sessionId);
      const stored = getSession(sessionId)?.skillRunState;
      // Without a match the references and the cache below are undefined too.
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
