import {
  type AgentMessageAnswer,
  errorMessage,
  type MessageAttachment,
  type TruncationResult,
} from "@tessary/shared-contracts";
import {
  isSessionDeleted,
  noteSessionHeard,
  rememberSessionMode,
  rememberSessionProject,
} from "../../agent-panel/events/session-memory";
import type { AgentMessage, MessageReference } from "../../agent-panel/records";
import { translate } from "../../locales/translate";
import type { AppState } from "../app-store";
import { stillOpen } from "../project/still-open";
import { useToastStore } from "../toasts";
import { showProjectBusyToast } from "./busy-toast";
import { findProjectRun } from "./run-records";
import type { SessionParts } from "./session-parts";
import { BLANK_VIEW, withoutLastRun } from "./session-state";
import { storedIdOf } from "./stored-message";

export interface SendMessageActions {
  /**
   * True when the message is on its way. False: nothing was sent, and what was to go with it is still there. Without
   * `references`, it takes along what is pinned in the composer.
   */
  sendAgentMessage(content: string, references?: readonly MessageReference[]): Promise<boolean>;
  /** Stops the conversation in view. */
  cancelAgent(): void;
  /** Deletes the message and all that follow it. Never cuts into the work of tools. */
  truncateAgentMessages(messageId: string): Promise<TruncationResult>;
}

export function createSendMessageActions(parts: SessionParts): SendMessageActions {
  const { set, get, desktop, requests, modes, viewIntent } = parts;

  return {
    async sendAgentMessage(content, given) {
      const reading = get();
      const path = reading.currentProject?.path;
      if (!path || reading.activeSessionRunning || reading.agentViewReadonly) return false;
      const isStillOpen = stillOpen(get);
      // Whoever speaks wants to see this conversation, not the one that still loads.
      viewIntent.claim();
      set({
        ...(reading.agentSessionId && withoutLastRun(reading, reading.agentSessionId)),
        activeSessionRunning: true,
        agentError: null,
        sessionSwitching: false,
      });

      const busySessionId = findProjectRun(reading, reading.agentSessionId);
      if (busySessionId) {
        set({ activeSessionRunning: false });
        showProjectBusyToast(get, busySessionId);
        return false;
      }

      const sessionId = reading.agentSessionId ?? (await createSession(reading, path, isStillOpen));
      if (!sessionId) return false;

      const references = given ?? referencesOf(reading);
      const message: AgentMessage = {
        id: crypto.randomUUID(),
        role: "user",
        content,
        createdAt: Date.now(),
        ...(references.length > 0 && { references: [...references] }),
      };
      set(({ agentMessages }) => ({
        agentMessages: [...agentMessages, message],
        agentError: null,
        ...(!given && { pendingAttachments: [], attachmentUploadStates: {} }),
      }));
      rememberSessionProject(sessionId, path);
      rememberSessionMode(sessionId, reading.agentMode);
      noteSessionHeard(sessionId);
      get().setAgentRunState(sessionId, { phase: "running", projectPath: path });

      // Answered when the whole turn has ended, which may be many minutes later.
      const send = () =>
        desktop.streamAgentMessage({ sessionId, content, attachments: references.map(withoutPreview) });
      withTextsKept(sessionId, send).then(
        (answer) => {
          if (answer.status === "rejected" && isStillOpen()) takeBack(message, given ? [] : references);
          endRun(sessionId, answer, isStillOpen);
        },
        (error) => {
          endRun(sessionId, { status: "error", message: "" }, isStillOpen);
          if (isStillOpen() && get().agentSessionId === sessionId) set({ agentError: errorMessage(error) });
        },
      );
      return true;
    },

    cancelAgent() {
      const { agentSessionId: sessionId, currentProject, setAgentRunState, setPendingToolConfirm } = get();
      if (!sessionId) return;
      const isStillOpen = stillOpen(get);
      const isUndisturbed = viewIntent.observe();
      setAgentRunState(sessionId, { phase: "idle", activity: undefined });
      setPendingToolConfirm(sessionId, null);
      set(({ runOutcomeBySession }) => ({
        runOutcomeBySession: { ...runOutcomeBySession, [sessionId]: "aborted" },
        activeSessionRunning: false,
      }));
      const showStored = async () => {
        // The end of a run that was stopped brings the messages itself, with what had come of the answer.
        if (await desktop.abortAgentRun(sessionId)) return;
        const session = await requests.fetchAgentSession(sessionId, currentProject?.path ?? "");
        if (!session || !isStillOpen() || !isUndisturbed() || get().agentSessionId !== sessionId) return;
        set({ agentMessages: session.messages });
      };
      showStored().catch((error) => console.warn("[cancelAgent]", errorMessage(error)));
    },

    async truncateAgentMessages(messageId) {
      const { agentSessionId: sessionId, agentMessages: shown, currentProject } = get();
      if (!sessionId || get().activeSessionRunning || get().agentViewReadonly) return { ok: false, reason: "running" };
      const at = shown.findIndex(({ id }) => id === messageId);
      if (at < 0) return { ok: false, reason: "not-found" };
      if (shown.slice(at).some(hasToolActivity)) return { ok: false, reason: "tool-activity" };

      const isStillOpen = stillOpen(get);
      const answer = await truncate(sessionId, messageId, shown, currentProject?.path ?? "");
      if (answer.ok && isStillOpen() && get().agentSessionId === sessionId) {
        set({ agentMessages: shown.slice(0, at), agentError: null });
      }
      return answer;
    },
  };

  async function createSession(reading: AppState, path: string, isStillOpen: () => boolean) {
    try {
      const { agentMode, agentBehaviorMode, agentParticipationGear } = reading;
      const { id } = await requests.createAgentSession(path, agentMode, agentBehaviorMode, agentParticipationGear);
      if (!isStillOpen()) return undefined;
      // The author may have begun to look elsewhere meanwhile: the conversation that they speak in comes first.
      viewIntent.claim();
      set({ ...BLANK_VIEW, ...modes.adoptCreated(id, path, reading), agentSessionId: id, activeSessionRunning: true });
      void get().loadAgentSessions();
      return id;
    } catch (error) {
      if (isStillOpen()) {
        set({ agentError: `agent.sessionCreateFailed: ${errorMessage(error)}`, activeSessionRunning: false });
      }
      return undefined;
    }
  }

  /**
   * The leader reads what the author sees: a file, or a draft that they have corrected. The files of authors who save by
   * hand stay as they are; it is given the copies of what was typed.
   */
  async function withTextsKept(sessionId: string, send: () => Promise<AgentMessageAnswer>) {
    if (!get().hasDirtyFiles()) return send();
    await (get().autoSaveEnabled ? get().saveAllOpenFiles() : get().keepUnsavedCopies());
    const isStopped = get().runOutcomeBySession[sessionId] === "aborted";
    return isStopped ? ({ status: "aborted", message: "" } as const) : send();
  }

  /** The leader may speak just then, as when a chapter was accepted: the author's words wait in the composer. */
  function takeBack({ id, content }: AgentMessage, references: readonly MessageReference[]) {
    set(({ agentMessages, pendingAttachments }) => ({
      agentMessages: agentMessages.filter((message) => message.id !== id),
      pendingAttachments: [...references.map(withoutPreview), ...pendingAttachments],
    }));
    get().presetDraft(content);
  }

  /** The run's record counts for every conversation of its project; the rest concerns only the one in view. */
  function endRun(sessionId: string, answer: AgentMessageAnswer, isStillOpen: () => boolean) {
    if (isSessionDeleted(sessionId)) return;
    const isRunningStill = answer.status === "rejected" && answer.code === "session_run_active";
    const phase = answer.status === "error" ? "error" : "idle";
    get().setAgentRunState(sessionId, isRunningStill ? { phase: "running" } : { phase, activity: undefined });
    if (!isStillOpen()) return;
    if (get().agentSessionId === sessionId && get().activeSessionRunning) set({ activeSessionRunning: false });
    if (isRunningStill) {
      useToastStore.getState().showToast(translate(get().resolvedLocale, "agent.sessionRunBusy"), "warning", 5000);
    } else if (answer.status === "rejected") {
      showProjectBusyToast(get, answer.heldBySessionId);
    }
  }

  async function truncate(sessionId: string, messageId: string, shown: readonly AgentMessage[], path: string) {
    const answer = await desktop.truncateAgentSession(sessionId, messageId);
    if (answer.ok || answer.reason !== "not-found") return answer;
    const session = await requests.fetchAgentSession(sessionId, path);
    const storedId = session && storedIdOf(messageId, shown, session.messages);
    return storedId ? desktop.truncateAgentSession(sessionId, storedId) : answer;
  }
}

const hasToolActivity = ({ role, toolCalls, toolResults }: AgentMessage) =>
  role === "tool" || !!toolCalls?.length || !!toolResults?.length;

function withoutPreview(reference: MessageReference): MessageAttachment {
  if (reference.type !== "image") return reference;
  const { dataUrl: _, ...attachment } = reference;
  return attachment;
}

/** Pictures show at once, without being read back from their files. */
const referencesOf = ({ pendingAttachments, attachmentUploadStates }: AppState): MessageReference[] =>
  pendingAttachments.map((attachment) => {
    const dataUrl = attachment.type === "image" ? attachmentUploadStates[attachment.id]?.thumbDataUrl : undefined;
    return attachment.type === "image" && dataUrl ? { ...attachment, dataUrl } : attachment;
  });
