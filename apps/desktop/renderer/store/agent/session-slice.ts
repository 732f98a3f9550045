/*
 * Assembles the conversation part of the store from its starting fields and several groups of
 * actions. The modes are created first and, with the store access, the requests and the view
 * intent, form the parts handed to the switching, sending and background task actions, which
 * therefore work on the same instances. The run records are changed here, through patchRunRecord,
 * and the sending actions reach them by way of get().
 */
import { type ChatImageActions, createChatImageActions } from "../attachments/chat-images";
import { createInboxUploadActions, type InboxUploadActions } from "../attachments/inbox-upload";
import {
  createPendingAttachmentActions,
  type PendingAttachmentActions,
  type PendingAttachmentsFields,
} from "../attachments/pending-attachments";
import type { CreateSlice } from "../create-slice";
import { withoutKey } from "../keyed-records";
import { agentRequests } from "./agent-requests";
import { type BackgroundTaskActions, createBackgroundTaskActions } from "./background-tasks";
import { patchRunRecord, type RunRecordPatch } from "./run-records";
import { createSendMessageActions, type SendMessageActions } from "./send-message";
import { createSessionModes, type SessionModeActions } from "./session-modes";
import type { SessionParts } from "./session-parts";
import { BLANK_VIEW, emptySessionMaps, type SessionStateFields } from "./session-state";
import { createSwitchSessionActions, type SwitchSessionActions } from "./switch-session";
import { createViewIntent } from "./view-intent";

/** The author's conversations with the leader. What their events add is written by the agent panel. */
export interface AgentSessionSlice
  extends SessionStateFields,
    PendingAttachmentsFields,
    SwitchSessionActions,
    SendMessageActions,
    SessionModeActions,
    BackgroundTaskActions,
    PendingAttachmentActions,
    InboxUploadActions,
    ChatImageActions {
  /**
   * Fields left out of the patch stay: { phase: "running" } keeps the activity, while { phase:
   * "idle", activity: undefined } clears it.
   */
  setAgentRunState(sessionId: string, patch: RunRecordPatch): void;
  clearAgentRunState(sessionId: string): void;
  /** The answer that is being written shows its whole text at once. */
  requestStreamReveal(): void;
}

export const createAgentSessionSlice: CreateSlice<AgentSessionSlice> = (set, get, desktop) => {
  // Stored modes are read during this call, so modes.initial below already holds them.
  const modes = createSessionModes(set, get, desktop);
  const parts: SessionParts = {
    set,
    get,
    desktop,
    modes,
    requests: agentRequests(desktop),
    viewIntent: createViewIntent(),
  };

  return {
    ...modes.initial,
    ...BLANK_VIEW,
    ...emptySessionMaps(),
    agentSessions: [],
    chainRunAnchorByProject: {},
    bgTasksByChildSession: {},
    streamRevealTick: 0,
    pendingAttachments: [],
    attachmentUploadStates: {},

    ...modes.actions,
    ...createSwitchSessionActions(parts),
    ...createSendMessageActions(parts),
    ...createBackgroundTaskActions(parts),
    ...createPendingAttachmentActions(set),
    ...createInboxUploadActions(set, get, desktop),
    ...createChatImageActions(set, get, desktop),

    setAgentRunState: (sessionId, patch) =>
      set((state) => {
        const agentRunStates = patchRunRecord(state.agentRunStates, sessionId, patch);
        // Handing back the state itself signals that nothing changed, which spares subscribers the
        // many events that repeat a known state.
        return agentRunStates === state.agentRunStates ? state : { agentRunStates };
      }),
    // Once the record is gone, the session no longer holds its project busy, and a later patch
    // without a phase starts from idle.
    clearAgentRunState: (sessionId) =>
      set((state) => ({ agentRunStates: withoutKey(state.agentRunStates, sessionId) })),
    // A counter instead of a flag: each request gives a new value, so nobody has to reset it.
    requestStreamReveal: () => set(({ streamRevealTick }) => ({ streamRevealTick: streamRevealTick + 1 })),
  };
};
