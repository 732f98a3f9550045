/*
 * Sends each agent event to the code that keeps its part of the window's state. The entry point
 * drops events of deleted sessions, notes the session, bundles store, session and project into an
 * EventPlace and picks a handler by the event's type. Events of a chapter run also tie that run to
 * its project and update the timeline, the run's state or both. Handlers work on whichever session
 * the place names; those that depend on what is on screen ask isInView first.
 */
import {
  type AgentStreamEvent,
  type AssistantEventData,
  CHAIN_RUN_SENTINEL_NODE_ID,
  type ContextUsage,
  type StreamEventData,
  type StreamEventType,
} from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../../store/app-store";
import { normalizeProjectPathForCompare } from "../../store/project/project-paths";
import { useToastStore } from "../../store/toasts";
import { applyBgUpdate } from "./background-tasks";
import { applyChainDelta, applyChainModelFallback, applyChainNodeDone, endStatusOf } from "./chain-run";
import {
  applyTimelineArtifact,
  applyTimelineChainDelta,
  applyTimelineNodeDone,
  applyTimelineTool,
} from "./chain-timeline";
import { applyChildEvent, handleBgChildLaneEvent } from "./child-events";
import { type EventPlace, isInView, markRunning } from "./event-place";
import { noteBridgeNotice, noteModelFallback } from "./notices";
import { applyDone, applyError, readStoredMessages } from "./run-end";
import { changeEntry } from "./session-entry";
import { isSessionDeleted, noteSessionHeard, rememberSessionProject } from "./session-memory";
import { bufferStreamDelta, settleStreamPlaceholder } from "./stream-buffers";
import { handleToolEvent } from "./tool-results";

const COMPACTION_TOAST_MS = 3000;

/**
 * Pairs each event type with the data it carries, so a type added to StreamEventType without a
 * handler here does not compile.
 */
type Handlers = { [Type in StreamEventType]: (place: EventPlace, data: StreamEventData[Type]) => void };

const HANDLERS: Handlers = {
  assistant: applyAnswer,
  tool: (place, results) => handleToolEvent(place, results),
  confirm_required: askForConfirmation,
  child: applyChildEvent,
  "bg-update": applyBgUpdate,
  done: applyDone,
  error: applyError,
  "context-usage": noteContextUsage,
  "bridge-notice": ({ store, sessionId }, notice) => noteBridgeNotice(store, sessionId, notice),

  delta(place, piece) {
    markRunning(place);
    bufferStreamDelta(place, piece);
  },

  compaction(place, { compactedCount }) {
    // Nothing is reread or announced for a conversation out of view.
    if (!isInView(place)) return;
    const message = translate(place.store.getState().resolvedLocale, "agent.contextCompacted", { n: compactedCount });
    useToastStore.getState().showToast(message, "info", COMPACTION_TOAST_MS);
    // During a run, its end brings where the summary reaches.
    if (!place.store.getState().activeSessionRunning) void readStoredMessages(place.store, place.sessionId);
  },

  "model-fallback"(place, fallback) {
    const { store, sessionId } = place;
    const { nodeId, to } = fallback;
    markRunning(place);
    // A node id means that one node of a chapter run switched, which is noted on the run. Without
    // it the conversation itself goes on with the other model, so its active model is replaced.
    if (nodeId) {
      anchorChainRun(place);
      applyChainModelFallback(store, sessionId, { ...fallback, nodeId });
    } else changeEntry(store, "activeModelBySession", sessionId, () => to);
    noteModelFallback(store, sessionId, fallback, nodeId);
  },

  "chain-delta"(place, piece) {
    markRunning(place);
    anchorChainRun(place);
    applyTimelineChainDelta(place.store, place.sessionId, piece);
    applyChainDelta(place.store, place.sessionId, piece);
  },

  "chain-node-done"(place, node) {
    anchorChainRun(place);
    applyTimelineNodeDone(place.store, place.sessionId, node);
    noteNodeDone(place, node);
    applyChainNodeDone(place.store, place.sessionId, node);
  },

  "chain-node-artifact"(place, artifact) {
    anchorChainRun(place);
    applyTimelineArtifact(place.store, place.sessionId, artifact);
  },

  "chain-tool"(place, tool) {
    anchorChainRun(place);
    applyTimelineTool(place.store, place.sessionId, tool);
  },
};

/** Everything that agents do reaches the window here, also in conversations and projects that are not in view. */
export function handleAgentStreamEvent(store: AppStore, event: AgentStreamEvent): void {
  const { type, data, sessionId, projectPath, sessionRole } = event;
  // This comes before anything is remembered, so a late event cannot bring a deleted conversation
  // back into the store or into the session memory.
  if (!sessionId || isSessionDeleted(sessionId)) return;
  rememberSessionProject(sessionId, projectPath);
  noteSessionHeard(sessionId);
  const place: EventPlace = { store, sessionId, projectPath };
  // A child event whose own session is the child goes to that child's lane. Other child events
  // fall through to the table, where applyChildEvent takes them.
  if (type === "child" && sessionRole === "child") handleBgChildLaneEvent(place, data);
  // A newer main process may send more than this window knows.
  else if (Object.hasOwn(HANDLERS, type)) (HANDLERS[type] as (place: EventPlace, data: unknown) => void)(place, data);
}

function applyAnswer(place: EventPlace, answer: AssistantEventData): void {
  const { id, content, toolCalls, kind, reasoning, batchId, batchKind } = answer;
  // The optional fields are spread in only when they hold something, so a plain answer has no keys
  // for them. The creation time is the moment of arrival in this window.
  settleStreamPlaceholder(place, {
    id,
    role: "assistant",
    content,
    toolCalls,
    createdAt: Date.now(),
    ...(kind && { kind }),
    ...(reasoning && { reasoning }),
    ...(batchId && { batchId }),
    ...(batchKind && { batchKind }),
  });
}

function askForConfirmation(place: EventPlace, confirmation: StreamEventData["confirm_required"]): void {
  const { store, sessionId, projectPath } = place;
  store.getState().setPendingToolConfirm(sessionId, confirmation);
  // The two branches differ on purpose: the conversation in view stops counting as running while
  // the question is open, whereas one out of view keeps the phase "running" in its run state.
  if (isInView(place)) store.setState({ activeSessionRunning: false });
  else store.getState().setAgentRunState(sessionId, { phase: "running", ...(projectPath && { projectPath }) });
}

function noteContextUsage({ store, sessionId }: EventPlace, usage: ContextUsage): void {
  const { usedTokens, windowTokens, redlinePercent } = usage;
  changeEntry(store, "contextUsageBySession", sessionId, (known) => {
    const isSame =
      known?.usedTokens === usedTokens &&
      known.windowTokens === windowTokens &&
      known.redlinePercent === redlinePercent;
    // Equal figures hand back the known entry itself, so updatedAt tells when one of the three
    // figures last changed, not when usage was last reported.
    return isSame ? known : { usedTokens, windowTokens, redlinePercent, updatedAt: Date.now() };
  });
}

/** The project's pages follow the chapter run that was heard of last. */
function anchorChainRun({ store, sessionId, projectPath }: EventPlace): void {
  // Without a project path there is no key to file the anchor under.
  if (!projectPath) return;
  const project = normalizeProjectPathForCompare(projectPath);
  store.setState((state) => {
    const { chainRunAnchorByProject } = state;
    // Deltas arrive in quick succession for the same session; returning the state as it is spares
    // a new record for each of them.
    if (chainRunAnchorByProject[project] === sessionId) return state;
    return { chainRunAnchorByProject: { ...chainRunAnchorByProject, [project]: sessionId } };
  });
}

function noteNodeDone(
  { store, sessionId, projectPath }: EventPlace,
  { nodeId, status }: StreamEventData["chain-node-done"],
): void {
  const isRunOver = nodeId === CHAIN_RUN_SENTINEL_NODE_ID;
  // For a whole run, "paused", "aborted" and "auto_revise_pending" give "idle", while a word
  // endStatusOf does not know, such as "blocked", gives "error". The value is worked out for
  // single nodes too, where "done" would come out as "error", so it may be used only when
  // isRunOver holds.
  const endPhase = endStatusOf(status) === "error" ? "error" : "idle";
  store.getState().setAgentRunState(sessionId, {
    phase: isRunOver ? endPhase : "running",
    activity: isRunOver ? undefined : nodeId,
    ...(projectPath && { projectPath }),
  });
}
