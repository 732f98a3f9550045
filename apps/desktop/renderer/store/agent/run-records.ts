import { sameProjectPath } from "../project/project-paths";
import type { ProjectRecord } from "../project/project-record";
import type { AgentRunRecord } from "./session-state";

/** A field that is named without a value is cleared; one that is not named stays. */
export type RunRecordPatch = Partial<Omit<AgentRunRecord, "sessionId" | "updatedAt">>;

type RunRecords = Record<string, AgentRunRecord>;

/** The same object when the patch changes nothing: events name the same state many times a second. */
export function patchRunRecord(records: RunRecords, sessionId: string, patch: RunRecordPatch): RunRecords {
  const known = records[sessionId];
  const { phase = "idle", projectPath, activity, sessionRole } = { ...known, ...patch };
  const isSame =
    known?.phase === phase &&
    known.projectPath === projectPath &&
    known.activity === activity &&
    known.sessionRole === sessionRole;
  if (isSame) return records;
  return { ...records, [sessionId]: { sessionId, phase, projectPath, activity, sessionRole, updatedAt: Date.now() } };
}

interface RunActivity {
  agentRunStates: Readonly<Record<string, Pick<AgentRunRecord, "phase" | "sessionRole" | "projectPath">>>;
  currentProject: Pick<ProjectRecord, "path"> | null;
}

/** Whether a conversation works in the open project. Child agents work beside it and hold nobody up. */
export const isProjectRunActive = (state: RunActivity): boolean => findProjectRun(state) !== undefined;

/** The session that works in the open project, if it is not `exceptSessionId`. */
export const findProjectRun = (
  { agentRunStates, currentProject }: RunActivity,
  exceptSessionId?: string | null,
): string | undefined =>
  Object.entries(agentRunStates).find(
    ([sessionId, { phase, sessionRole, projectPath }]) =>
      phase === "running" &&
      sessionRole !== "child" &&
      sessionId !== exceptSessionId &&
      (!projectPath || sameProjectPath(projectPath, currentProject?.path)),
  )?.[0];
