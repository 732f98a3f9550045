import { CHAIN_RUN_SENTINEL_NODE_ID, type StreamEventData } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { withoutKey } from "../../store/keyed-records";
import type { ChainTimeline, ChainTimelineEntry, ReasoningSegment } from "../records";
import { nodeRunOf, reasoningTail } from "./chain-run";
import { createFlushTimer } from "./flush-timer";
import { withinReasoningCap, withinWindowCap } from "./reasoning-caps";

/** What a node has been thinking in its latest round. Goes on growing after it has been written into the timeline. */
interface PendingReasoning extends ReasoningSegment {
  nodeRun: string;
  nodeId: string;
  seq: number;
}

/** By session. */
const pendingReasonings = new Map<string, PendingReasoning>();
const timer = createFlushTimer(
  () => pendingReasonings.size === 0,
  (store) => {
    for (const [sessionId, pending] of pendingReasonings) commitReasoning(store, sessionId, pending);
  },
);

const emptyTimeline = (sessionId: string): ChainTimeline => ({ sessionId, entries: [], updatedAt: Date.now() });

/** Nothing in place of the entries leaves the timeline as it is. */
function changeEntries(
  store: AppStore,
  sessionId: string,
  change: (entries: readonly ChainTimelineEntry[]) => ChainTimelineEntry[] | undefined,
): void {
  store.setState((state) => {
    const timeline = state.chainTimelineBySession[sessionId] ?? emptyTimeline(sessionId);
    const entries = change(timeline.entries);
    if (!entries) return state;
    const changed = { ...timeline, entries, updatedAt: Date.now() };
    return withinWindowCap(state, { ...state.chainTimelineBySession, [sessionId]: changed });
  });
}

/** Changes the node's entry if it still runs; otherwise the node begins another one. */
function changeRunningEntry(
  store: AppStore,
  sessionId: string,
  nodeId: string,
  change: (entry: ChainTimelineEntry) => ChainTimelineEntry,
  seq = -1,
): void {
  changeEntries(store, sessionId, (entries) => {
    const at = entries.findLastIndex((entry) => entry.nodeId === nodeId);
    const last = entries[at];
    if (last?.status === "running") {
      const changed = change(last);
      return changed === last ? undefined : withinReasoningCap(entries.with(at, changed));
    }
    const begun = { nodeId, seq, status: "running" as const, tools: [], reasoning: [], at: Date.now() };
    return withinReasoningCap([...entries, change(begun)]);
  });
}

/** The first sign of the next run clears away the last one, with what its reviews found. */
function beginNextRun(store: AppStore, sessionId: string): void {
  if (!store.getState().chainTimelineBySession[sessionId]?.runEnded) return;
  forgetChainTimeline(sessionId);
  store.setState(({ chainTimelineBySession, escalateFindingsBySession }) => ({
    chainTimelineBySession: { ...chainTimelineBySession, [sessionId]: emptyTimeline(sessionId) },
    escalateFindingsBySession: withoutKey(escalateFindingsBySession, sessionId),
  }));
}

const isPaused = (store: AppStore, sessionId: string): boolean =>
  store.getState().chainRunBySession[sessionId]?.status === "paused";

export function applyTimelineChainDelta(
  store: AppStore,
  sessionId: string,
  data: StreamEventData["chain-delta"],
): void {
  beginNextRun(store, sessionId);
  const { nodeId, seq, messageId, phase, delta } = data;
  if (data.channel === "text") {
    // The text stays out of the timeline. But a model that keeps its thoughts to itself shows here that the node works.
    changeRunningEntry(store, sessionId, nodeId, (entry) => entry, seq);
    return;
  }
  if (data.channel !== "reasoning" || isPaused(store, sessionId)) return;

  const nodeRun = nodeRunOf(data);
  const previous = pendingReasonings.get(sessionId);
  const isSameRound = previous?.nodeRun === nodeRun && previous.messageId === messageId;
  if (previous && !isSameRound) commitReasoning(store, sessionId, previous);
  pendingReasonings.set(sessionId, {
    nodeRun,
    nodeId,
    seq,
    messageId,
    phase: phase ?? (isSameRound ? previous.phase : undefined),
    text: reasoningTail((isSameRound ? previous.text : "") + delta),
  });
  timer.start(store);
}

function commitReasoning(store: AppStore, sessionId: string, pending: PendingReasoning): void {
  const { nodeId, seq, messageId, phase, text } = pending;
  const segment: ReasoningSegment = { messageId, ...(phase && { phase }), text };
  const write = (entry: ChainTimelineEntry): ChainTimelineEntry => {
    const last = entry.reasoning.at(-1);
    if (last?.messageId !== messageId) return { ...entry, reasoning: [...entry.reasoning, segment] };
    if (last.text === text && last.phase === phase) return entry;
    return { ...entry, reasoning: entry.reasoning.with(-1, segment) };
  };
  changeRunningEntry(store, sessionId, nodeId, write, seq);
}

/** Writes and forgets what is pending, if it is of this node. */
function closeReasoning(store: AppStore, sessionId: string, nodeId?: string): void {
  const pending = pendingReasonings.get(sessionId);
  if (!pending || (nodeId !== undefined && pending.nodeId !== nodeId)) return;
  commitReasoning(store, sessionId, pending);
  forgetChainTimeline(sessionId);
}

export function applyTimelineTool(store: AppStore, sessionId: string, tool: StreamEventData["chain-tool"]): void {
  beginNextRun(store, sessionId);
  changeRunningEntry(store, sessionId, tool.nodeId, (entry) => ({ ...entry, tools: [...entry.tools, tool] }));
}

export function applyTimelineArtifact(
  store: AppStore,
  sessionId: string,
  { nodeId, seq, summary }: StreamEventData["chain-node-artifact"],
): void {
  beginNextRun(store, sessionId);
  changeRunningEntry(store, sessionId, nodeId, (entry) => ({ ...entry, seq, summary }));
}

export function applyTimelineNodeDone(
  store: AppStore,
  sessionId: string,
  { nodeId, status }: StreamEventData["chain-node-done"],
): void {
  if (nodeId === CHAIN_RUN_SENTINEL_NODE_ID) {
    closeReasoning(store, sessionId);
    // A run that breaks off when it was to go on ends, and then waits for the author as before.
    setRunEnded(store, sessionId, status !== "paused");
    return;
  }
  beginNextRun(store, sessionId);
  closeReasoning(store, sessionId, nodeId);
  const ended = status === "error" || status === "blocked" ? status : "done";
  changeEntries(store, sessionId, (entries) => {
    const at = entries.findLastIndex((entry) => entry.nodeId === nodeId);
    const last = entries[at];
    if (!last) return [...entries, { nodeId, seq: -1, status: ended, tools: [], reasoning: [], at: Date.now() }];
    return last.status === "running" ? entries.with(at, { ...last, status: ended }) : undefined;
  });
}

/** The conversation's run has ended. A chapter run that waits for the author goes on in the same timeline. */
export function finalizeChainTimeline(store: AppStore, sessionId: string): void {
  closeReasoning(store, sessionId);
  if (!isPaused(store, sessionId)) setRunEnded(store, sessionId, true);
}

function setRunEnded(store: AppStore, sessionId: string, runEnded: boolean): void {
  store.setState((state) => {
    const timeline = state.chainTimelineBySession[sessionId];
    if (!timeline || (timeline.runEnded ?? false) === runEnded) return state;
    return withinWindowCap(state, { ...state.chainTimelineBySession, [sessionId]: { ...timeline, runEnded } });
  });
}

export function forgetChainTimeline(sessionId: string): void {
  pendingReasonings.delete(sessionId);
  timer.stopWhenIdle();
}
