import { participationGearSchema, participationOptionsSchema } from "@tessary/shared-contracts";
import { cancelBgTasksForChildSession, cancelBgTasksForParent } from "../background-tasks/task-registry";
import type { WorkflowRuntime } from "../contracts/workflow-runtime";
import type { RunStateStore } from "../runs/run-state-store";
import type { ChapterRuns } from "../runtime/runtime-parts";
import * as store from "../sessions/session-store";

type SessionOperations = Pick<
  WorkflowRuntime,
  | "createSession"
  | "getSession"
  | "setSessionPermissionMode"
  | "setSessionBehaviorMode"
  | "setSessionParticipationGear"
  | "listSessions"
  | "deleteSession"
  | "truncateSessionFromMessage"
>;

/** The author's conversations as the runtime's callers see them. */
export function createSessionOperations(
  runState: Pick<RunStateStore, "abortRun">,
  chapterRuns: Pick<ChapterRuns, "releaseActiveChainGuardForSession">,
): SessionOperations {
  return {
    createSession: ({ mode, ...session }) => store.createSession({ ...session, permissionMode: mode }),

    getSession(sessionId, projectPath) {
      if (projectPath && !store.loadSession(sessionId, projectPath)) return undefined;
      return store.getSession(sessionId);
    },

    setSessionPermissionMode: (sessionId, mode) =>
      whileIdle(sessionId, () => store.updateSessionPermissionMode(sessionId, mode)),
    setSessionBehaviorMode: (sessionId, mode) =>
      whileIdle(sessionId, () => store.updateSessionBehaviorMode(sessionId, mode)),
    setSessionParticipationGear(sessionId, gear, options = {}) {
      const isValid =
        participationGearSchema.safeParse(gear).success && participationOptionsSchema.safeParse(options).success;
      return isValid && whileIdle(sessionId, () => store.updateSessionParticipationGear(sessionId, gear, options));
    },

    listSessions: (projectPath) => ({ sessions: projectPath ? store.listSessions(projectPath) : [] }),

    deleteSession(sessionId, projectPath) {
      // One of the same id that is at work in another project, which this one was copied from, works on.
      if (!projectPath || store.loadSession(sessionId, projectPath)) {
        // It would work on for nobody, and hold its project where no page could stop it.
        runState.abortRun(sessionId);
        cancelBgTasksForParent(sessionId);
        cancelBgTasksForChildSession(sessionId);
        chapterRuns.releaseActiveChainGuardForSession(sessionId);
      }
      const folder = projectPath || store.getSession(sessionId)?.projectPath;
      return store.deleteSession(sessionId, folder);
    },

    truncateSessionFromMessage: store.truncateSessionFromMessage,
  };
}

/** A turn keeps the modes that it began with. */
function whileIdle(sessionId: string, change: () => void): boolean {
  const session = store.getSession(sessionId);
  if (!session || session.status === "running") return false;
  change();
  return true;
}
