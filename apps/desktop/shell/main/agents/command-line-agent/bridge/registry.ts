/*
 * Keeps the open bridge sessions and answers the tool calls that reach them over their pipes.
 * `openSession` reuses or starts a session and waits for its pipe. Frames then come in through
 * `takeFrame`, and a call runs by `executeCall`, is recorded, goes to the turn's listener and is
 * answered on the same connection. The session record is shared with the turn code, which sets its
 * listener and skill limits. Sessions end through `revokeSession`, whether the settings changed,
 * the pipe failed, the idle sweep found them or everything is disposed of.
 */
import { randomUUID } from "node:crypto";
import { ABORT_ERROR_NAME, errorMessage } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { defaultAgyPoolDeps } from "../processes/spawn-agent";
import type { SetTimer, Timer } from "../turn/turn-session";
import type { BridgeCallOutcome, BridgeCallRecord, BridgeSession, BridgeSessionRequest } from "./bridge-session";
import { bridgePipeName, createPipeServer, type Frame, listen, type SendFrame } from "./pipe-server";
import type { ExecuteBridgeToolCall } from "./run-tool-call";

/**
 * Counted per session. When one more is added, the oldest goes.
 */
export const MAX_CALL_RECORDS = 200;
/**
 * Thirty minutes without activity. With a sweep each minute, a session may outlive the limit by up
 * to about a minute.
 */
export const BRIDGE_SESSION_IDLE_TTL_MS = 1_800_000;
export const BRIDGE_SESSION_SWEEP_INTERVAL_MS = 60_000;
/** One reply can carry millions of characters, and a conversation stays open for hours. */
const MAX_KEPT_REPLY = 100_000;

export interface AgyBridgeRegistryOptions {
  executeCall: ExecuteBridgeToolCall;
  log: Pick<Logger, "warn">;
  /**
   * The clock and the timer can be replaced together, so idle time can be tested without waiting.
   */
  now?: () => number;
  setTimer?: SetTimer;
  idleTtlMs?: number;
  sweepIntervalMs?: number;
}

export type AgyBridgeRegistry = ReturnType<typeof createAgyBridgeRegistry>;

/** The agent sessions whose tools are reached from outside: each has a pipe of its own, and a token that opens it. */
export function createAgyBridgeRegistry({
  executeCall,
  log,
  now = Date.now,
  setTimer = defaultAgyPoolDeps().setTimer,
  idleTtlMs = BRIDGE_SESSION_IDLE_TTL_MS,
  sweepIntervalMs = BRIDGE_SESSION_SWEEP_INTERVAL_MS,
}: AgyBridgeRegistryOptions) {
  const sessions = new Map<string, BridgeSession>();
  // The outcome of listening for each session. Later openings wait on the same promise, and so
  // learn of a failure that happened before they came.
  const listening = new WeakMap<BridgeSession, Promise<void>>();
  // One counter for all sessions, so a record's id is unique within this registry. It is unrelated
  // to the `id` in a frame, which the other side chooses.
  let lastCallId = 0;
  let sweeper: Timer | undefined;

  const warn = (text: string) => log.warn(`[agy-bridge] ${text}`);
  const touch = (session: BridgeSession) => {
    session.lastActivityAt = now();
  };

  /** Done when the pipe can be reached. A session that is open with the same settings keeps its pipe and its token. */
  async function openSession(request: BridgeSessionRequest): Promise<{ pipeName: string; token: string }> {
    const { sessionId } = request;
    let session = sessions.get(sessionId);
    // Another folder, permission mode or face means a new session: the old pipe and token stop
    // being valid, and its tools see an abort.
    if (session && !isSameConfiguration(session, request)) {
      warn(`桥会话配置变更，重建会话（session=${sessionId}）`);
      revokeSession(sessionId);
      session = undefined;
    }
    // An aborted controller can never be used again. Without a new one, the calls of the next turn
    // would find the signal aborted from the start.
    if (session?.abortController.signal.aborted) {
      warn(`中止后会话复用，重建 abort 控制器（session=${sessionId}）`);
      session.abortController = new AbortController();
    }
    session ??= startSession(request);
    touch(session);
    try {
      await listening.get(session);
    } catch (error) {
      // While this waited, another opening may have removed the session and started a new one
      // under the same id. Only the session that failed may be revoked.
      if (sessions.get(sessionId) === session) revokeSession(sessionId);
      throw new Error("工具桥的管道无法打开，本轮对话用不了工具", { cause: error });
    }
    const { pipeName, token } = session;
    return { pipeName, token };
  }

  // Runs without awaiting anything, so the session is in the map before another opening can look.
  // Two openings of one id at the same moment share one pipe.
  function startSession(request: BridgeSessionRequest): BridgeSession {
    const { sessionId, projectDir, permissionMode, face } = request;
    const token = randomUUID();
    const session: BridgeSession = {
      sessionId,
      projectDir,
      permissionMode,
      face,
      faceNames: new Set(face.map(({ name }) => name)),
      pipeName: bridgePipeName(),
      token,
      abortController: new AbortController(),
      callRecords: [],
      callsUnderWay: 0,
      presentResult: { called: false },
      createdAt: now(),
      lastActivityAt: now(),
      pipeServer: createPipeServer({
        token,
        warn: (text) => warn(`${text}（session=${sessionId}）`),
        onHello: () => touch(session),
        onFrame: (frame, send) => takeFrame(session, frame, send),
      }),
    };
    // `listen` takes only the first error. Node throws an `error` event that has no listener, so
    // this one must stay for the server's whole life.
    session.pipeServer.on("error", (error) => {
      warn(`管道 server 错误（session=${sessionId}）：${errorMessage(error)}`);
    });
    const started = listen(session.pipeServer, session.pipeName);
    // Whoever opens the session hears of a failure, now or at the next turn.
    started.catch(() => undefined);
    listening.set(session, started);
    sessions.set(sessionId, session);
    // One timer serves all sessions. It starts with the first of them and is not started twice.
    sweeper ??= setTimer(sweep, sweepIntervalMs);
    return session;
  }

  function takeFrame(session: BridgeSession, frame: Frame, send: SendFrame): void {
    if (frame.op === "present_result") {
      const summary = typeof frame.summary === "string" ? frame.summary : undefined;
      // Anything but a literal true counts as not awaiting, and a summary that is not a string is
      // left out.
      present(session, frame.awaiting === true, summary);
    } else if (frame.op === "call") {
      touch(session);
      // Not awaited, so calls of one connection overlap and a slow tool does not hold up a fast
      // one. Replies go out in the order in which calls finish.
      void answerCall(session, frame, send);
    } else {
      warn(`未知管道 op 忽略（op=${frame.op}）`);
    }
  }

  // `id` goes back unchanged in the reply. Calls overlap, so it is what lets the other side match
  // a reply to its call.
  async function answerCall(session: BridgeSession, { id, toolId, ...frame }: Frame, send: SendFrame): Promise<void> {
    const tool = typeof toolId === "string" ? toolId : "";
    try {
      session.callsUnderWay++;
      // The count falls whether the tool succeeds or rejects. `runTurn` reads it after a failed
      // turn to see whether a tool is still at work.
      const outcome = await executeCall(session, tool, frame.arguments).finally(() => session.callsUnderWay--);
      // A call that brought no arguments gets no such key in its record, which keeps it apart from
      // one that gave an empty value.
      const given = "arguments" in frame ? { arguments: frame.arguments } : {};
      const call: BridgeCallRecord = { id: ++lastCallId, toolId: tool, ...given, ...outcome, at: now() };
      session.callRecords.push(withoutLongReply(call));
      if (session.callRecords.length > MAX_CALL_RECORDS) session.callRecords.shift();
      // Called with the full reply and before the answer is sent, so the turn knows of the call
      // before the agent can go on from it.
      session.callListener?.(call);
      send({ op: "result", id, ...replyOf(outcome) });
    } catch (error) {
      const reason = errorMessage(error);
      warn(`工具调用执行路径异常（session=${session.sessionId}, tool=${tool}）：${reason}`);
      // A failure is answered too, or the other side would wait for a reply that never comes. Such
      // a call has no record and does not reach the listener.
      send({ op: "result", id, ok: false, error: reason });
    }
  }

  function present(session: BridgeSession, awaiting: boolean, summary?: string): void {
    touch(session);
    session.presentResult = { called: true, awaiting, ...(summary !== undefined && { summary }), at: now() };
  }

  // Returns false for an id that is not open, so a second call does nothing. The session leaves
  // the map before its signal aborts, so whoever reacts to the abort no longer finds it.
  function revokeSession(sessionId: string): boolean {
    const session = sessions.get(sessionId);
    if (!session) return false;
    sessions.delete(sessionId);
    session.abortController.abort(abortError("agy bridge session revoked"));
    // A connection that is still open gets its refusals.
    session.pipeServer.close();
    return true;
  }

  function sweep(): void {
    for (const { sessionId, lastActivityAt } of [...sessions.values()]) {
      // A session idle for exactly the limit stays open.
      if (now() - lastActivityAt <= idleTtlMs) continue;
      warn(`桥会话空闲超过 ${idleTtlMs}ms，回收（session=${sessionId}）`);
      revokeSession(sessionId);
    }
    // Each sweep arranges the next one while sessions remain. With none left this becomes
    // undefined, and `startSession` begins again.
    sweeper = sessions.size > 0 ? setTimer(sweep, sweepIntervalMs) : undefined;
  }

  return {
    openSession,
    getSession: (sessionId: string) => sessions.get(sessionId),
    getByToken: (token: string) => [...sessions.values()].find((session) => session.token === token),
    activeSessions: () => [...sessions.values()],
    recordPresentResult(sessionId: string, awaiting: boolean, summary?: string) {
      const session = sessions.get(sessionId);
      if (session) present(session, awaiting, summary);
    },
    revokeSession,
    /** The author's stop: the tool at work sees it, and no other runs until the session is opened again. */
    abortBridgeSession(sessionId: string): boolean {
      const session = sessions.get(sessionId);
      // The session stays in the map and its pipe stays open. Only the signal is spent, and the
      // next `openSession` replaces its controller.
      session?.abortController.abort(abortError("agy bridge session aborted by user"));
      return session !== undefined;
    },
    disposeAll() {
      sweeper?.clear();
      // Cleared so that a session opened after this starts a sweep of its own.
      sweeper = undefined;
      for (const sessionId of [...sessions.keys()]) revokeSession(sessionId);
    },
  };
}

function abortError(message: string): Error {
  // Carries the name of an abort error, so code that tells a stop from a failure by name
  // recognises it.
  return new DOMException(message, ABORT_ERROR_NAME);
}

/**
 * The same face object is accepted without serialising it. Otherwise the JSON is compared, where
 * order counts: the same tools in another order make a new session.
 */
function isSameConfiguration(session: BridgeSession, { projectDir, permissionMode, face }: BridgeSessionRequest) {
  return (
    session.projectDir === projectDir &&
    session.permissionMode === permissionMode &&
    (session.face === face || JSON.stringify(session.face) === JSON.stringify(face))
  );
}

/** Which check decided is nothing for the other side. */
function replyOf({ gate: _, ...reply }: BridgeCallOutcome): object {
  return reply;
}

function withoutLongReply(call: BridgeCallRecord): BridgeCallRecord {
  // Failures are kept whole. The measure is the JSON of output and metadata together, so quotes,
  // escapes and brackets count: 200,000 plain characters are over the limit, while a JSON text of
  // exactly 100,000 is kept.
  if (!call.ok || JSON.stringify([call.output, call.metadata]).length <= MAX_KEPT_REPLY) return call;
  // Builds a new object, because the listener still gets the original with its full output.
  const { metadata: _, ...rest } = call;
  return { ...rest, output: "" };
}
