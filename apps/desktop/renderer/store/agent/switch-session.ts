/*
 * Decides which conversation is in view, keeps the project's list of them and clears away what a
 * deleted one leaves behind. A project reset empties the view, loads the list and then goes
 * through `switchAgentSession` to `show`, the way that a switch by hand takes too. Since the
 * author may act during any request, answers are checked afterwards: `viewIntent` tells whether a
 * newer wish has come, `stillOpen` whether the project is still the same.
 */
import { errorMessage, type SessionListEntry } from "@tessary/shared-contracts";
import { forgetChainRunBuffer, isOpenRun } from "../../agent-panel/events/chain-run";
import { forgetChainTimeline } from "../../agent-panel/events/chain-timeline";
import {
  forgetSessionTrack,
  getSessionProject,
  isSessionDeleted,
  rememberSessionMode,
  rememberSessionProject,
} from "../../agent-panel/events/session-memory";
import { forgetSessionStreams } from "../../agent-panel/events/stream-buffers";
import type { AppState } from "../app-store";
import { filterKeyed, withoutKey } from "../keyed-records";
import { createLatestRequest } from "../latest-request";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { isPrimaryListableSession, type LoadedSession } from "./agent-requests";
import type { SessionParts } from "./session-parts";
import { BLANK_VIEW, NO_SESSION, withoutSession } from "./session-state";

export interface SwitchSessionActions {
  loadAgentSessions(): Promise<void>;
  /** `autoResume`: nobody asked for it, so that a failure says nothing. Never rejects. */
  switchAgentSession(sessionId: string, options?: { autoResume?: boolean }): Promise<void>;
  /** An empty view; the conversation itself begins with its first message. */
  newAgentSession(): void;
  /** Also ends its run. */
  deleteAgentSession(sessionId: string): Promise<void>;
  returnToParentSession(): void;
  resetAgentForProjectSwitch(): void;
}

/**
 * A session is known once a project is remembered for it, as `loadAgentSessions` and `show` do.
 */
const isKnown = (sessionId: string): boolean => getSessionProject(sessionId) !== undefined;

/** Which conversation is in view, and which ones there are. */
export function createSwitchSessionActions(parts: SessionParts): SwitchSessionActions {
  const { set, get, desktop, requests, modes, viewIntent } = parts;
  const listLoads = createLatestRequest();

  registerProjectReset(() => get().resetAgentForProjectSwitch());
  // These two maps are pruned and not emptied, so that a known session's findings and anchor
  // outlast the change of project. In the anchors the session id is the value, not the key.
  registerProjectReset(() =>
    set(({ escalateFindingsBySession, chainRunAnchorByProject }) => ({
      escalateFindingsBySession: filterKeyed(escalateFindingsBySession, isKnown),
      chainRunAnchorByProject: filterKeyed(chainRunAnchorByProject, (_, anchor) => isKnown(anchor)),
    })),
  );

  return {
    async loadAgentSessions() {
      const path = get().currentProject?.path;
      if (!path) {
        set({ agentSessions: [] });
        return;
      }
      const isStillOpen = stillOpen(get);
      await listLoads.join(path, async (isNewest) => {
        // A failed request goes on with this empty list, which then replaces the one shown before.
        let agentSessions: SessionListEntry[] = [];
        try {
          agentSessions = await requests.listAgentSessions(path);
        } catch (error) {
          console.warn("[loadAgentSessions]", errorMessage(error));
        }
        if (!isNewest() || !isStillOpen()) return;
        // An entry that names no project counts as one of the project asked about.
        for (const { id, projectPath } of agentSessions) rememberSessionProject(id, projectPath || path);
        // One that was deleted meanwhile may still be in the answer.
        set({ agentSessions: agentSessions.filter(({ id }) => !isSessionDeleted(id)) });
      });
    },

    async switchAgentSession(sessionId, { autoResume = false } = {}) {
      const path = get().currentProject?.path;
      if (!path) return;
      // Claimed before the request, so that the order of the answers does not matter. With the
      // counter at 0, a switch to A holds 1 and a quick one to B holds 2; the answer for A
      // compares 1 with 2 and is dropped, even when it comes last.
      const isWanted = viewIntent.claim();
      const isStillOpen = stillOpen(get);
      set({ sessionSwitching: true, agentError: null });
      let session: LoadedSession | null;
      try {
        session = await requests.fetchAgentSession(sessionId, path);
        // Thrown so that a session that is gone ends like a failed request. The text is a key that
        // `agentError` may hold.
        if (!session) throw new Error("agent.sessionGone");
      } catch (error) {
        // By now `sessionSwitching` and `agentError` may belong to a newer wish, so an outdated
        // failure leaves them alone.
        if (!isWanted() || !isStillOpen()) return;
        // A switch that the author asked for keeps the former conversation in view, with the
        // error. An automatic one leaves a blank view without a word.
        set(autoResume ? BLANK_VIEW : { agentError: errorMessage(error), sessionSwitching: false });
        return;
      }
      if (isWanted() && isStillOpen()) show(session, path, autoResume);
    },

    newAgentSession() {
      modes.keepForNext();
      // Only the counting matters here: a conversation that still loads finds its claim outdated
      // and does not replace the empty view.
      viewIntent.claim();
      set({ ...BLANK_VIEW, draftSession: true, pendingAttachments: [], attachmentUploadStates: {} });
    },

    async deleteAgentSession(sessionId) {
      const path = get().currentProject?.path ?? "";
      const isStillOpen = stillOpen(get);
      // A chapter that waits there outlasts the conversation, with the words typed last.
      await get().keepReviewedText(sessionId);
      try {
        // Not awaited, and with a catch of its own: an abort that fails or takes long does not
        // hold up the deletion.
        desktop.abortAgentRun(sessionId).catch((error) => console.warn("[deleteAgentSession]", errorMessage(error)));
        const isDeleted = await desktop.deleteAgentSession(sessionId, path);
        // Without a confirmed deletion the conversation keeps its place in the list and its
        // records.
        if (isDeleted && isStillOpen()) forget(sessionId);
      } catch (error) {
        console.warn("[deleteAgentSession]", errorMessage(error));
      }
    },

    returnToParentSession() {
      const { agentParentSessionId: parent, switchAgentSession, newAgentSession } = get();
      if (parent && !isSessionDeleted(parent)) void switchAgentSession(parent);
      else newAgentSession();
    },

    resetAgentForProjectSwitch() {
      listLoads.supersede();
      modes.supersede();
      modes.keepForNext();
      set({
        ...BLANK_VIEW,
        agentSessions: [],
        pendingAttachments: [],
        attachmentUploadStates: {},
        bgTasksByChildSession: {},
      });
      // It opens a conversation only where none is in view and no draft is asked for, which the
      // blank view above provides.
      void resumeNewestSession();
    },
  };

  function show(session: LoadedSession, path: string, autoResume: boolean) {
    const { id, sessionRole, parentId, messages, status, permissionMode } = session;
    rememberSessionProject(id, path);
    rememberSessionMode(id, permissionMode);
    const isChild = sessionRole === "child";
    // A chapter run that the author has decided on goes on without the leader, whose turn the main process knows by then.
    const isSent = ({ agentRunStates, chainRunBySession }: AppState) =>
      agentRunStates[id]?.phase === "running" && !isOpenRun(chainRunBySession[id]);
    // The order of the spreads counts: the blank view first clears the former conversation's error
    // and the switching flag, then the session's own values overwrite it. Only a child keeps its
    // parent: a fork with a `parentId` gets null, so that `returnToParentSession` would begin a
    // new conversation from there.
    set((state) => ({
      ...BLANK_VIEW,
      ...modes.adopt(session),
      agentSessionId: id,
      agentSummarizedThrough: session.contextState?.compactedThrough,
      agentMessages: autoResume ? messages.map((message) => ({ ...message, settledHistory: true })) : messages,
      activeSessionRunning: status === "running" || isSent(state),
      agentViewReadonly: isChild,
      agentViewSessionRole: sessionRole ?? "primary",
      agentParentSessionId: (isChild && parentId) || null,
    }));
  }

  /** The author finds the last conversation open again, unless they were faster. */
  async function resumeNewestSession() {
    const isStillOpen = stillOpen(get);
    // Observes and does not claim, since this is no wish of the author. Whatever they claim while
    // the list loads wins; the switch at the end makes its own claim.
    const isUndisturbed = viewIntent.observe();
    await get().loadAgentSessions();
    if (!isUndisturbed() || !isStillOpen()) return;
    const { agentSessionId, draftSession, agentSessions, switchAgentSession } = get();
    // Relies on the list being newest first: the first entry that passes is taken.
    const newest = agentSessions.find(isPrimaryListableSession);
    if (newest && !agentSessionId && !draftSession) await switchAgentSession(newest.id, { autoResume: true });
  }

  function forget(sessionId: string) {
    const { clearSessionPending, clearPausedReviewFor, clearReviewLocalStateFor, clearPendingPatchFor } = get();
    forgetSessionTrack(sessionId);
    clearSessionPending(sessionId);
    clearPausedReviewFor(sessionId);
    clearReviewLocalStateFor(sessionId);
    clearPendingPatchFor(sessionId);
    // What the conversation has written waits on without it.
    void get().loadWaitingChapters();
    forgetSessionStreams(sessionId);
    forgetChainRunBuffer(sessionId);
    forgetChainTimeline(sessionId);
    // `withoutSession` answers only the maps by session, so the spread leaves the rest of the
    // state as it is. Background tasks go whether the session was their child or their parent. The
    // view is emptied only if it showed this session; otherwise the spread of `false` adds
    // nothing.
    set((state) => ({
      ...withoutSession(state, sessionId),
      answeredBySession: withoutKey(state.answeredBySession, sessionId),
      agentSessions: state.agentSessions.filter(({ id }) => id !== sessionId),
      chainRunAnchorByProject: filterKeyed(state.chainRunAnchorByProject, (_, anchor) => anchor !== sessionId),
      bgTasksByChildSession: filterKeyed(
        state.bgTasksByChildSession,
        (_, task) => task.childSessionId !== sessionId && task.parentSessionId !== sessionId,
      ),
      ...(state.agentSessionId === sessionId && NO_SESSION),
    }));
  }
}
