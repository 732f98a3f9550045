import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type {
  AgentSession,
  BehaviorMode,
  ParticipationGear,
  ParticipationOptions,
  PermissionMode,
  SessionListEntry,
  SessionMessage,
  SessionStatus,
  TruncationResult,
} from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { stateAfterCut } from "../context/context-state";
import { normalizeProjectKey } from "../files/project-key";
import { logger } from "../runs/logger";
import { forgetProposals } from "./proposal-files";
import {
  appendMessage,
  isPlainFileName,
  loadMessagesFromFile,
  overwriteMessagesFile,
  readMetaFile,
  removeSessionFiles,
  storedSessionIds,
  writeSessionFile,
} from "./session-files";
import { createSessionIndex } from "./session-index";
import {
  classifyRetention,
  type NewSessionOptions,
  newSession,
  readStoredSession,
  restoreSession,
  storedSessionText,
} from "./session-record";

export const MAX_CACHED_SESSIONS = 20;

/**
 * The agent sessions in memory and their files in the project folders. A project that was copied has sessions of the same
 * ids: of these, only the one that was loaded last is in memory. Operations that take only an id act on cached sessions;
 * for any other id they change nothing.
 */
export interface SessionStore {
  createSession(options: NewSessionOptions): AgentSession;
  /** Never reads the disk. */
  getSession(id: string): AgentSession | undefined;
  /** Nothing while a session of this id is at work in another project. */
  loadSession(id: string, projectPath: string): AgentSession | undefined;
  listSessions(projectPath: string): SessionListEntry[];
  /** Without a project path, the cached session. False when there is none. */
  deleteSession(id: string, projectPath?: string): boolean;
  /** The files stay. */
  evictSession(id: string): void;
  /** Until it is evicted by name: somebody waits for what goes on in it. */
  keepInMemory(session: AgentSession): void;
  /** Takes the message and all that follow it out, unless a tool has acted since. */
  truncateSessionFromMessage(id: string, messageId: string): TruncationResult;
  addMessage(id: string, message: SessionMessage): void;
  updateStatus(id: string, status: SessionStatus, error?: string): void;
  updateSessionPermissionMode(id: string, mode: PermissionMode): void;
  updateSessionBehaviorMode(id: string, mode: BehaviorMode): void;
  updateSessionParticipationGear(id: string, gear: ParticipationGear, options?: ParticipationOptions): void;
  /** Writes everything but the messages. Call it after a change to the record itself. */
  persistSession(session: AgentSession): void;
  sessionExistsOnDisk(projectPath: string, id: string): boolean;
  /** Before the project's folder is moved or deleted: nothing in memory may write to the old place any more. */
  releaseProjectSessions(projectPath: string): void;
}

export function createSessionStore(): SessionStore {
  const cache = new Map<string, AgentSession>();
  /** The ids in the order of their last access, the oldest first. */
  const accessOrder = new Set<string>();
  /** Sessions with messages that a full disk refused. Their files are written whole as soon as it takes them again. */
  const unstored = new WeakSet<AgentSession>();
  const awaited = new WeakSet<AgentSession>();
  /** Sessions whose files are gone. An agent that still holds one must not bring them back. */
  const discarded = new WeakSet<AgentSession>();
  const index = createSessionIndex(function* (projectPath, listed) {
    for (const id of storedSessionIds(projectPath)) {
      const session = listed.has(id) ? undefined : whenReadable(id, () => readSession(id, projectPath));
      if (session) yield session;
    }
  });

  function touchSession(id: string): void {
    accessOrder.delete(id);
    accessOrder.add(id);
    evictOldSessions(id);
  }

  /** The one just asked for stays: its caller is about to work with it. */
  function evictOldSessions(justAccessed: string): void {
    for (const id of [...accessOrder]) {
      if (cache.size <= MAX_CACHED_SESSIONS) return;
      if (id === justAccessed) continue;
      accessOrder.delete(id);
      if (isNeededInMemory(cache.get(id))) accessOrder.add(id);
      else cache.delete(id);
    }
  }

  function isNeededInMemory(session: AgentSession | undefined): boolean {
    return session !== undefined && (session.status === "running" || unstored.has(session) || awaited.has(session));
  }

  function cachedIn(projectPath: string, id: string): AgentSession | undefined {
    const cached = cache.get(id);
    return cached && normalizeProjectKey(cached.projectPath) === normalizeProjectKey(projectPath) ? cached : undefined;
  }

  function evictSession(id: string): void {
    cache.delete(id);
    accessOrder.delete(id);
  }

  function persistSession(session: AgentSession): void {
    if (discarded.has(session)) return;
    writeSessionFile(session, "meta", storedSessionText(session));
    index.save(session);
    if (unstored.has(session)) rewriteMessages(session);
  }

  function rewriteMessages(session: AgentSession): void {
    overwriteMessagesFile(session.projectPath, session.id, session.messages);
    unstored.delete(session);
  }

  function storeNewMessage(session: AgentSession, message: SessionMessage): void {
    try {
      if (unstored.has(session)) rewriteMessages(session);
      else appendMessage(session.projectPath, session.id, message);
    } catch (error) {
      unstored.add(session);
      throw error;
    }
  }

  function update(id: string, changes: Partial<AgentSession>): void {
    const session = cache.get(id);
    if (!session) return;
    Object.assign(session, changes, { updatedAt: Date.now() });
    persistSession(session);
  }

  return {
    persistSession,

    createSession(options) {
      const session = newSession({ ...options, id: options.id ?? randomUUID() }, Date.now());
      const { id, projectPath, messages } = session;
      if (messages.length > 0) overwriteMessagesFile(projectPath, id, messages);
      persistSession(session);
      cache.set(id, session);
      return session;
    },

    getSession(id) {
      const session = cache.get(id);
      if (session) touchSession(id);
      return session;
    },

    loadSession(id, projectPath) {
      const cached = cachedIn(projectPath, id);
      if (cached) return cached;
      const elsewhere = cache.get(id);
      // What goes on in a folder that was moved or deleted is lost either way.
      if (elsewhere && isNeededInMemory(elsewhere) && existsSync(elsewhere.projectPath)) return undefined;
      const session = readSession(id, projectPath);
      if (!session) return undefined;
      cache.set(id, session);
      touchSession(id);
      return session;
    },

    listSessions: (projectPath) => index.list(projectPath) ?? listSessionsByFiles(projectPath),

    deleteSession(id, projectPath = cache.get(id)?.projectPath) {
      if (projectPath === undefined) return false;
      const cached = cachedIn(projectPath, id);
      if (!cached && !readSession(id, projectPath)) return false;
      index.remove(projectPath, id);
      removeSessionFiles(projectPath, id);
      forgetProposals(projectPath, id);
      if (cached) {
        discarded.add(cached);
        cache.delete(id);
      }
      return true;
    },

    evictSession,
    keepInMemory: (session) => void awaited.add(session),

    releaseProjectSessions(projectPath) {
      const project = normalizeProjectKey(projectPath);
      for (const session of [...cache.values()]) {
        if (normalizeProjectKey(session.projectPath) !== project) continue;
        discarded.add(session);
        evictSession(session.id);
      }
      index.close(projectPath);
    },

    truncateSessionFromMessage(id, messageId) {
      const session = cache.get(id);
      if (!session) return { ok: false, reason: "not-found" };
      if (session.status === "running") return { ok: false, reason: "running" };
      const from = session.messages.findIndex((message) => message.id === messageId);
      if (from < 0) return { ok: false, reason: "not-found" };
      const removed = session.messages.slice(from);
      if (removed.some(hasToolActivity)) return { ok: false, reason: "tool-activity" };

      const messages = session.messages.slice(0, from);
      // The file first: a full disk then leaves memory and file as they were.
      overwriteMessagesFile(session.projectPath, id, messages);
      update(id, { messages, contextState: stateAfterCut(session.contextState, messages) });
      return { ok: true, removed: removed.length };
    },

    addMessage(id, message) {
      const session = cache.get(id);
      if (!session) return;
      message.retention ??= classifyRetention(message);
      session.messages.push(message);
      session.updatedAt = Date.now();
      storeNewMessage(session, message);
    },

    updateStatus: (id, status, error) => update(id, error === undefined ? { status } : { status, error }),
    updateSessionPermissionMode: (id, permissionMode) => update(id, { permissionMode }),
    updateSessionBehaviorMode: (id, behaviorMode) => update(id, { behaviorMode }),
    updateSessionParticipationGear(id, participationGear, { balancedAskCategories, trustAdjudication } = {}) {
      update(id, {
        participationGear,
        ...(balancedAskCategories !== undefined && { balancedAskCategories }),
        ...(trustAdjudication !== undefined && { trustAdjudication }),
      });
    },

    sessionExistsOnDisk: (projectPath, id) =>
      cachedIn(projectPath, id) !== undefined || readSession(id, projectPath) !== undefined,
  };
}

function readSession(id: string, projectPath: string): AgentSession | undefined {
  if (!isPlainFileName(id)) return undefined;
  const meta = readMetaFile(projectPath, id);
  const messages = loadMessagesFromFile(projectPath, id);
  if (meta === undefined && messages.length === 0) return undefined;
  return restoreSession({ id, projectPath }, meta, messages, Date.now());
}

/** For lists, in which one file that cannot be read must not hide the other sessions. */
function whenReadable<Value>(sessionId: string, read: () => Value): Value | undefined {
  try {
    return read();
  } catch (error) {
    logger.warn({ sessionId, err: errorMessage(error) }, "session could not be read for the list");
    return undefined;
  }
}

/** Without an index: what the meta files alone can tell. */
function listSessionsByFiles(projectPath: string): SessionListEntry[] {
  return storedSessionIds(projectPath).map((id) => {
    const stored = readStoredSession(whenReadable(id, () => readMetaFile(projectPath, id)));
    const { agentName, status, parentId, sessionRole, branchFromMessageId, children, createdAt, updatedAt } = stored;
    const known = { agentName, status, parentId, sessionRole, branchFromMessageId, children };
    const times = { createdAt: createdAt ?? 0, updatedAt: updatedAt ?? 0 };
    return { id, title: id, projectPath, ...known, ...times, messageCount: 0 };
  });
}

function hasToolActivity({ role, toolCalls = [], toolResults = [] }: SessionMessage): boolean {
  return role === "tool" || toolCalls.length > 0 || toolResults.length > 0;
}

/** The process's one store. */
export const {
  createSession,
  getSession,
  loadSession,
  listSessions,
  deleteSession,
  evictSession,
  keepInMemory,
  truncateSessionFromMessage,
  addMessage,
  updateStatus,
  updateSessionPermissionMode,
  updateSessionBehaviorMode,
  updateSessionParticipationGear,
  persistSession,
  sessionExistsOnDisk,
  releaseProjectSessions,
} = createSessionStore();
