import type { PermissionMode } from "@tessary/shared-contracts";
import { sameProjectPath } from "../../store/project/project-paths";

/** What the window has learnt of conversations, also of those that it does not show. Outlives a change of projects. */
const projectBySession = new Map<string, string>();
const modeBySession = new Map<string, PermissionMode>();
const lastHeardBySession = new Map<string, number>();
/** With their projects: a copy of a project has conversations of the same ids. */
const deletedSessions = new Map<string, string | undefined>();
const childSessionByTag = new Map<string, string>();
const lastChildEventByTag = new Map<string, number>();

/** A child agent counts as at work for so long after its last sign of life. */
export const CHILD_DISPATCH_GRACE_MS = 10_000;

export function rememberSessionProject(sessionId: string, projectPath: string | undefined): void {
  if (!projectPath) return;
  if (!sameProjectPath(deletedSessions.get(sessionId), projectPath)) deletedSessions.delete(sessionId);
  projectBySession.set(sessionId, projectPath);
}

export const getSessionProject = (sessionId: string): string | undefined => projectBySession.get(sessionId);

export function rememberSessionMode(sessionId: string, mode: PermissionMode | undefined): void {
  if (mode) modeBySession.set(sessionId, mode);
}

export const getSessionMode = (sessionId: string): PermissionMode | undefined => modeBySession.get(sessionId);

export function noteSessionHeard(sessionId: string): void {
  lastHeardBySession.set(sessionId, Date.now());
}

/** When the conversation's run last gave a sign of life, or was begun. */
export const lastHeardOf = (sessionId: string): number | undefined => lastHeardBySession.get(sessionId);

/** For a deleted conversation: whatever still arrives for it is to be dropped. */
export function forgetSessionTrack(sessionId: string): void {
  deletedSessions.set(sessionId, getSessionProject(sessionId));
  projectBySession.delete(sessionId);
  modeBySession.delete(sessionId);
  lastHeardBySession.delete(sessionId);
}

/** For a project that is new at its place: what conversations of a former one there have left must not show in it. */
export function forgetProjectSessions(projectPath: string): void {
  for (const [sessionId, path] of projectBySession) {
    if (sameProjectPath(path, projectPath)) projectBySession.delete(sessionId);
  }
}

export const isSessionDeleted = (sessionId: string): boolean => deletedSessions.has(sessionId);

/** The first child session that is seen under a tag keeps it. */
export function rememberChildSession(tag: string, childSessionId: string): void {
  if (!childSessionByTag.has(tag)) childSessionByTag.set(tag, childSessionId);
}

export const getChildSessionIdForTag = (tag: string): string | undefined => childSessionByTag.get(tag);

export function noteChildEvent(tag: string, now = Date.now()): void {
  lastChildEventByTag.set(tag, now);
}

/** Whether a child agent of the conversation in view still works. `live`: an answer of it is being written. */
export const isChildGroupDispatchActive = (
  tag: string,
  live: boolean,
  leaderRunning: boolean,
  now = Date.now(),
): boolean => live || (leaderRunning && childGroupGraceRemainingMs(tag, now) > 0);

export function childGroupGraceRemainingMs(tag: string, now = Date.now()): number {
  const last = lastChildEventByTag.get(tag);
  return last === undefined ? 0 : Math.max(0, last + CHILD_DISPATCH_GRACE_MS - now);
}
