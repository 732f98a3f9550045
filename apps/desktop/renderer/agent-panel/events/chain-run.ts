/*
 * Turns the events of a chapter run into the ChainRunState that the store holds for each session.
 * Streamed text and reasoning collect in two maps outside the store, and one timer shared by all
 * sessions copies them in at intervals, so that not every delta writes to the store. Node ends
 * move the progress on. When a run ends, its buffers are written out before the status changes,
 * and then forgotten.
 */
import { CHAIN_RUN_SENTINEL_NODE_ID, characterBoundary, type StreamEventData } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import type { ChainRunState } from "../records";
import { createFlushTimer, FLUSH_MS } from "./flush-timer";
import { changeEntry } from "./session-entry";

type ChainDelta = StreamEventData["chain-delta"];

/** What one run of a node has said in its latest round. */
interface NodeText {
  nodeRun: string;
  nodeId: string;
  messageId: string;
  text: string;
}

interface StreamedText extends NodeText {
  phase: string | null;
  /**
   * Set anew on the buffered object itself by flushText; it paces each session's text separately.
   */
  lastFlushAt: number;
}

/**
 * Each flush writes the whole text again, not just the new piece, so beyond this length it happens
 * less often.
 */
const LONG_TEXT_LENGTH = 20_000;
const LONG_FLUSH_MS = 500;
const REASONING_LENGTH = 20_000;

/** By session. */
const texts = new Map<string, StreamedText>();
const reasonings = new Map<string, NodeText>();
/**
 * The timer counts as idle only when no session has text or reasoning left in either map.
 */
const timer = createFlushTimer(() => texts.size === 0 && reasonings.size === 0, flushChainBuffers);

/** A node that runs again in a later lap counts as another. */
export const nodeRunOf = ({ nodeId, seq }: Pick<ChainDelta, "nodeId" | "seq">): string => `${nodeId}#${seq}`;

/** Reasoning can grow without end; its last part is what shows. */
export function reasoningTail(text: string): string {
  if (text.length <= REASONING_LENGTH) return text;
  // A text of 20,005 units is cut at 5 and keeps 20,000. If characterBoundary gives another place
  // than the cut, one more unit is dropped and 19,999 remain.
  const cut = text.length - REASONING_LENGTH;
  return text.slice(characterBoundary(text, cut) === cut ? cut : cut + 1);
}

/** Running or waiting for the author. What comes after its end belongs to the next run. */
export const isOpenRun = (run: ChainRunState | undefined): run is ChainRunState =>
  run?.status === "running" || run?.status === "paused";

const freshRun = (sessionId: string): ChainRunState => ({
  sessionId,
  status: "running",
  completedNodes: [],
  currentNodeId: null,
  errorNodeId: null,
  streamNodeId: null,
  streamRole: null,
  streamPhase: null,
  streamText: "",
  streaming: false,
  updatedAt: Date.now(),
});

/** Nothing in place of a run leaves it as it is. */
function changeRun(
  store: AppStore,
  sessionId: string,
  change: (run: ChainRunState | undefined) => ChainRunState | undefined,
): void {
  changeEntry(store, "chainRunBySession", sessionId, (run) => {
    const changed = change(run);
    // The time is stamped here, over the one a caller carried along with the old run, so callers
    // need not set it.
    return changed ? { ...changed, updatedAt: Date.now() } : run;
  });
}

const runOf = (store: AppStore, sessionId: string): ChainRunState | undefined =>
  store.getState().chainRunBySession[sessionId];

export function applyChainDelta(store: AppStore, sessionId: string, data: ChainDelta): void {
  if (data.channel === "reasoning") {
    // Reasoning does not take a paused run up again, as text does further down; it is dropped
    // before it reaches the buffer.
    if (runOf(store, sessionId)?.status === "paused") return;
    const reasoning = continued(reasonings.get(sessionId), data);
    reasonings.set(sessionId, { ...reasoning, text: reasoningTail(reasoning.text + data.delta) });
    timer.start(store);
    return;
  }

  const previous = texts.get(sessionId);
  // A delta without a phase keeps the last one of the same node run; another node run starts with
  // null.
  const phase = data.phase ?? (previous?.nodeRun === nodeRunOf(data) ? previous.phase : null);
  const stream = continued(previous, data);
  const isNewNodeRun = previous?.nodeRun !== stream.nodeRun;
  // A new node run counts as flushed just now, so its first words wait for one full interval.
  texts.set(sessionId, {
    ...stream,
    phase,
    text: stream.text + data.delta,
    lastFlushAt: isNewNodeRun ? Date.now() : previous.lastFlushAt,
  });
  timer.start(store);

  // The store is written at once only when a node run begins or a paused run goes on. Otherwise
  // the new text stays in the buffer until the timer comes round.
  changeRun(store, sessionId, (known) => {
    const run = isOpenRun(known) ? known : freshRun(sessionId);
    if (isNewNodeRun) {
      const streamed = { streamNodeId: data.nodeId, streamRole: data.role, streamPhase: phase, streamText: "" };
      return { ...run, ...streamed, status: "running", streaming: true };
    }
    // Text after a pause: the author let the run go on.
    return run.status === "paused" ? { ...run, status: "running", streaming: true } : undefined;
  });
}

/** Another round of the same node begins its text anew. */
function continued(previous: NodeText | undefined, data: ChainDelta): NodeText {
  const nodeRun = nodeRunOf(data);
  const { nodeId, messageId } = data;
  const isSameRound = previous?.nodeRun === nodeRun && previous.messageId === messageId;
  return { nodeRun, nodeId, messageId, text: isSameRound ? previous.text : "" };
}

function flushChainBuffers(store: AppStore): void {
  const now = Date.now();
  for (const [sessionId, stream] of texts) {
    // With 25,000 units of text, a tick 200 ms after the last flush passes it over and one after
    // 500 ms writes it. Reasoning has no such pace and is offered on every tick.
    const pace = stream.text.length > LONG_TEXT_LENGTH ? LONG_FLUSH_MS : FLUSH_MS;
    if (now - stream.lastFlushAt >= pace) flushText(store, sessionId, stream);
  }
  for (const [sessionId, reasoning] of reasonings) flushReasoning(store, sessionId, reasoning);
}

function flushText(store: AppStore, sessionId: string, stream: StreamedText): void {
  changeRun(store, sessionId, (run) => {
    // Text of a node that the run is not streaming must not overwrite the shown one. A missing run
    // is caught by the same test.
    if (run?.streamNodeId !== stream.nodeId || run.streamText === stream.text) return undefined;
    stream.lastFlushAt = Date.now();
    return { ...run, streamText: stream.text, streamPhase: stream.phase };
  });
}

function flushReasoning(store: AppStore, sessionId: string, { text }: NodeText): void {
  changeRun(store, sessionId, (run) =>
    isOpenRun(run) && run.reasoningPreview !== text ? { ...run, reasoningPreview: text } : undefined,
  );
}

/** Writes the last words of a run and forgets what was buffered for it. */
function flushLastWords(store: AppStore, sessionId: string): void {
  const stream = texts.get(sessionId);
  const reasoning = reasonings.get(sessionId);
  if (stream) flushText(store, sessionId, stream);
  if (reasoning) flushReasoning(store, sessionId, reasoning);
  forgetChainRunBuffer(sessionId);
}

export function forgetChainRunBuffer(sessionId: string): void {
  texts.delete(sessionId);
  reasonings.delete(sessionId);
  // Other sessions may still have something buffered, so the timer is only asked to stop if idle.
  timer.stopWhenIdle();
}

/** What the end of a whole run leaves behind. Anything unknown counts as a failure. */
export function endStatusOf(status: string): Exclude<ChainRunState["status"], "running"> {
  if (status === "auto_revise_pending") return "completed";
  return status === "completed" || status === "paused" || status === "aborted" ? status : "error";
}

export function applyChainNodeDone(
  store: AppStore,
  sessionId: string,
  { nodeId, status, chapter }: StreamEventData["chain-node-done"],
): void {
  // A title the run already has wins over the chapter's: with "A" known and "B" sent, "A" stays.
  // The episode id, in contrast, is replaced whenever a chapter comes along.
  const named = ({ draftTitle = chapter?.title }: ChainRunState) => ({
    ...(chapter && { episodeId: chapter.episodeId }),
    ...(draftTitle && { draftTitle }),
  });
  if (nodeId === CHAIN_RUN_SENTINEL_NODE_ID) {
    // This has to precede the status change, because flushReasoning writes only to an open run and
    // would drop the last thoughts of a closed one.
    flushLastWords(store, sessionId);
    changeRun(store, sessionId, (known = freshRun(sessionId)) => ({
      ...known,
      ...named(known),
      status: endStatusOf(status),
      streaming: false,
    }));
    return;
  }
  changeRun(store, sessionId, (known) => {
    const run = isOpenRun(known) ? known : freshRun(sessionId);
    // Keeps each id in completedNodes once, even if the node is done again in a later lap.
    const isNewlyDone = status === "done" && !run.completedNodes.includes(nodeId);
    const hasFailed = status === "error" || status === "blocked";
    // What has failed before the run was gone on with has worked now.
    const failedBefore = run.errorNodeId === nodeId ? null : run.errorNodeId;
    // Any node's end sets a paused run back to "running". Streaming stops only if the node that
    // ended is the one being streamed.
    return {
      ...run,
      ...named(run),
      status: "running",
      currentNodeId: nodeId,
      completedNodes: isNewlyDone ? [...run.completedNodes, nodeId] : run.completedNodes,
      errorNodeId: hasFailed ? nodeId : failedBefore,
      streaming: run.streaming && run.streamNodeId !== nodeId,
    };
  });
}

export function applyChainModelFallback(
  store: AppStore,
  sessionId: string,
  { nodeId, from, to, reason }: Pick<StreamEventData["model-fallback"], "from" | "to" | "reason"> & { nodeId: string },
): void {
  const modelSwitch = { from, to, reason, nodeId, at: Date.now() };
  // Unlike a delta or a node's end, a model switch starts no fresh run; without an open one it is
  // ignored.
  changeRun(store, sessionId, (run) => (isOpenRun(run) ? { ...run, modelSwitch } : undefined));
}

/** The conversation's run has ended. A chapter run that waits for the author goes on waiting. */
export function finalizeChainRun(store: AppStore, sessionId: string, status: "aborted" | "error"): void {
  // As above, the buffers are written while the run is still open. They are emptied for a paused
  // run too, though its status then stays.
  flushLastWords(store, sessionId);
  changeRun(store, sessionId, (run) => (run?.status === "running" ? { ...run, status, streaming: false } : undefined));
}
