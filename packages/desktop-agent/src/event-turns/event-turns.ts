import { errorMessage } from "@tessary/shared-contracts";
import type { LeaderEventInput } from "../contracts/leader-event";
import { logger } from "../runs/logger";
import { SessionRunAlreadyActiveError } from "../runs/run-state-store";
import type { EventTurns, RuntimeParts } from "../runtime/runtime-parts";
import { getSession } from "../sessions/session-store";
import { renderChainCompletedEventMessage } from "./event-messages";
import { BG_WAKE_QUEUE_CAP, type BgWakeEntry, enqueueBgWake } from "./wake-queue";

type LeaderEvent = Pick<LeaderEventInput, "kind" | "userContent" | "logMeta">;

/**
 * Has the leader report work that ended outside its turns. The event becomes a message of the conversation, and an
 * ordinary turn answers it. What a background child did waits while the leader is busy, and can be told twice rather
 * than never; a finished chapter run is told at once or not at all, since the author sees it on the review card.
 */
export function createEventTurns(parts: RuntimeParts): EventTurns {
  /** The last chapter run that each session was told of. */
  const notifiedChainRunIds = new Map<string, string>();
  const notifiedBgTaskIds = new Set<string>();
  const bgWakeQueues = new Map<string, readonly BgWakeEntry[]>();
  /** Each session's last scheduled flush. The next one begins after it. */
  const bgWakeFlushChain = new Map<string, Promise<void>>();
  /** Sessions in which a flush has a turn going. */
  const reportingSessions = new Set<string>();

  const isLeaderRunning = (sessionId: string) =>
    getSession(sessionId)?.status === "running" || parts.runState.getSnapshot(sessionId)?.status === "running";

  const queueOf = (sessionId: string) => bgWakeQueues.get(sessionId) ?? [];

  function setQueue(sessionId: string, queue: readonly BgWakeEntry[]): void {
    if (queue.length > 0) bgWakeQueues.set(sessionId, queue);
    else bgWakeQueues.delete(sessionId);
  }

  async function runLeaderEventTurn(
    sessionId: string,
    { kind, userContent, logMeta }: LeaderEvent,
  ): Promise<{ delivered: boolean; leaderBusy: boolean }> {
    try {
      await parts.runtime().streamMessage({
        sessionId,
        content: userContent,
        abortSignal: new AbortController().signal,
        sendEvent: (event) => parts.sendRuntimeEvent(sessionId, event),
        messageKind: kind,
      });
      return { delivered: true, leaderBusy: false };
    } catch (error) {
      const leaderBusy = error instanceof SessionRunAlreadyActiveError;
      logger.warn(
        { ...logMeta, sessionId, kind, leaderBusy, err: errorMessage(error) },
        "notifyLeaderEvent: leader report turn failed (deliverable already available to UI via its own channel)",
      );
      return { delivered: false, leaderBusy };
    }
  }

  async function notifyChainEvent(sessionId: string, input: LeaderEventInput): Promise<boolean> {
    const { dedupeKey: runId, logMeta } = input;
    if (notifiedChainRunIds.get(sessionId) === runId) return false;
    if (isLeaderRunning(sessionId)) {
      logger.warn(
        { ...logMeta, sessionId },
        "notifyLeaderEvent: chain event while leader running → drop (design: no queueing, preserved byte-level)",
      );
      return false;
    }
    notifiedChainRunIds.set(sessionId, runId);
    return (await runLeaderEventTurn(sessionId, input)).delivered;
  }

  async function notifyBgEvent(sessionId: string, input: LeaderEventInput): Promise<boolean> {
    const { dedupeKey: taskId, bgInfo, userContent, logMeta } = input;
    if (notifiedBgTaskIds.has(taskId)) return false;
    notifiedBgTaskIds.add(taskId);

    if (isLeaderRunning(sessionId)) {
      if (!bgInfo) {
        logger.warn({ ...logMeta, sessionId }, "notifyLeaderEvent: leader running and nothing to queue → drop");
        return false;
      }
      enqueue(sessionId, { infos: [bgInfo], userContent });
      const queued = queueOf(sessionId).length;
      logger.info({ ...logMeta, sessionId, queued }, "notifyLeaderEvent: leader running → queued");
      return true;
    }

    const { delivered, leaderBusy } = await runLeaderEventTurn(sessionId, input);
    if (leaderBusy && bgInfo) {
      enqueue(sessionId, { infos: [bgInfo], userContent });
      scheduleBgWakeFlush(sessionId);
      logger.warn(
        { ...logMeta, sessionId },
        "notifyLeaderEvent: idle report turn raced a leader run → re-enqueued (CR-1 at-least-once)",
      );
    }
    return delivered;
  }

  function enqueue(sessionId: string, entry: BgWakeEntry): void {
    const before = queueOf(sessionId);
    const after = enqueueBgWake(before, entry);
    setQueue(sessionId, after);
    if (before.length >= BG_WAKE_QUEUE_CAP) {
      const merged = after[0]?.infos.length;
      logger.warn({ sessionId, before: before.length, after: after.length, merged }, "bg wake queue full → coalesced");
    }
  }

  function scheduleBgWakeFlush(sessionId: string): void {
    // A flush's own turn ends like any other and asks for a flush. With a model that keeps failing, that had no end.
    if (reportingSessions.has(sessionId)) return;
    const flush = (bgWakeFlushChain.get(sessionId) ?? Promise.resolve())
      .then(() => drainBgWakeQueue(sessionId))
      .catch((error) => {
        logger.warn({ sessionId, err: errorMessage(error) }, "bg wake flush chain failed (defensive)");
      })
      .then(() => {
        if (bgWakeFlushChain.get(sessionId) === flush) bgWakeFlushChain.delete(sessionId);
      });
    bgWakeFlushChain.set(sessionId, flush);
  }

  /** Stops when the leader is busy, whose run then asks for the next flush, and after one round without success. */
  async function drainBgWakeQueue(sessionId: string): Promise<void> {
    let failures = 0;
    while (true) {
      const queue = queueOf(sessionId);
      const [entry] = queue;
      if (!entry) return;
      if (!getSession(sessionId)) {
        bgWakeQueues.delete(sessionId);
        logger.info({ sessionId, dropped: queue.length }, "bg wake flush: session gone → queue dropped");
        return;
      }
      if (isLeaderRunning(sessionId)) return;
      if (failures >= queue.length) {
        logger.warn(
          { sessionId, queued: queue.length },
          "bg wake flush: one full pass failed → stop (entries stay queued for next flush, CR-1 at-least-once)",
        );
        return;
      }
      failures = (await report(sessionId, entry)) ? 0 : failures + 1;
    }
  }

  /** Takes the entry out when it was told, and else puts it last. */
  async function report(sessionId: string, entry: BgWakeEntry): Promise<boolean> {
    const taskIds = entry.infos.map(({ taskId }) => taskId);
    logger.info({ sessionId, taskIds }, "bg wake flush: reporting to the leader");
    reportingSessions.add(sessionId);
    const { delivered } = await runLeaderEventTurn(sessionId, {
      kind: "bg_completed_event",
      userContent: entry.userContent,
      logMeta: { taskIds, queued: true },
    }).finally(() => reportingSessions.delete(sessionId));

    // During the turn others may have come, and this one may have become part of a merged entry.
    const queue = queueOf(sessionId);
    const others = queue.filter((waiting) => waiting !== entry);
    const isStillQueued = others.length < queue.length;
    setQueue(sessionId, isStillQueued && !delivered ? [...others, entry] : others);
    return delivered;
  }

  async function notifyLeaderEvent(sessionId: string, input: LeaderEventInput): Promise<boolean> {
    const session = getSession(sessionId);
    if (!session || session.sessionRole === "child") {
      const reason = session ? "a child session gets no events" : "session not in memory";
      logger.info({ ...input.logMeta, sessionId, kind: input.kind }, `notifyLeaderEvent: ${reason}`);
      return false;
    }
    return input.kind === "chain_completed_event"
      ? notifyChainEvent(sessionId, input)
      : notifyBgEvent(sessionId, input);
  }

  return {
    notifyLeaderEvent,
    scheduleBgWakeFlush,
    notifyLeaderChainCompleted(sessionId, payload) {
      const { runId, routeDecision: route, chapterPersisted } = payload;
      return notifyLeaderEvent(sessionId, {
        kind: "chain_completed_event",
        userContent: renderChainCompletedEventMessage(payload),
        dedupeKey: runId,
        logMeta: { runId, route, persisted: chapterPersisted === true },
      });
    },
  };
}
