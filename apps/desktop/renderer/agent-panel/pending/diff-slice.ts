import type { SelectionAnchor } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../../store/create-slice";
import { filterKeyed, withEntry, withoutKey } from "../../store/keyed-records";
import { baseName } from "../../store/project/project-paths";
import { registerProjectReset } from "../../store/project-reset";
import { useToastStore } from "../../store/toasts";
import { getSessionProject, isSessionDeleted } from "../events/session-memory";
import {
  type DocumentProposal,
  EMPTY_PENDING_DIFFS,
  type PassageDiff,
  type PassageResolve,
  type PendingDiff,
  type PendingToolConfirm,
  type TextDiff,
} from "../records";
import { applyDocument } from "./apply-document";
import { type AcceptOutcome, applyPassage, applyPassageAt } from "./apply-passage";
import { keepWrite } from "./keep-write";
import { recoverSelectionAnchorFromMessages } from "./recover-anchor";
import { handOverToNewerWrite, restoreRejectedWrite } from "./undo-write";

/** What waits for the author's decision, by agent session. An action that finds nothing to decide does nothing. */
export interface AgentDiffSlice {
  /** In order of arrival. Read it with `EMPTY_PENDING_DIFFS` as the default. */
  pendingDiffsBySession: Record<string, readonly PendingDiff[]>;
  pendingToolConfirmBySession: Record<string, PendingToolConfirm>;
  /** The rewritten passage whose place the author has to pick. */
  pendingPassageResolveBySession: Record<string, PassageResolve>;

  pushPendingDiff(sessionId: string, diff: PendingDiff): void;
  /** Nothing in place of a confirmation takes it away. */
  setPendingToolConfirm(sessionId: string, confirm: PendingToolConfirm | null): void;
  /** The conversation is gone, and all that waited in it. */
  clearSessionPending(sessionId: string): void;

  /** The diff goes once the file holds it; until then, and when it cannot, it stays. */
  acceptDiff(sessionId: string, diffId: string): Promise<void>;
  resolvePassageAt(sessionId: string, diffId: string, candidateIndex: number): Promise<void>;
  /** The diff stays pending. */
  cancelPassageResolve(sessionId: string): void;
  /** The diff goes at once, and comes back when its write cannot be undone. */
  rejectDiff(sessionId: string, diffId: string): Promise<void>;
  confirmPendingTool(sessionId: string): Promise<void>;
  rejectPendingTool(sessionId: string): Promise<void>;
}

const CONFIRM_FAILED_MS = 5000;

export const createAgentDiffSlice: CreateSlice<AgentDiffSlice> = (set, get, desktop) => {
  const files = { get, desktop };
  /** Diffs that are being accepted: a second click must not apply them twice. */
  const inProgress = new Set<string>();

  registerProjectReset(() =>
    set((state) => {
      const isKnown = (sessionId: string) => getSessionProject(sessionId) !== undefined;
      return {
        pendingDiffsBySession: filterKeyed(state.pendingDiffsBySession, isKnown),
        pendingToolConfirmBySession: filterKeyed(state.pendingToolConfirmBySession, isKnown),
        pendingPassageResolveBySession: filterKeyed(state.pendingPassageResolveBySession, isKnown),
      };
    }),
  );

  const diffsOf = (sessionId: string) => get().pendingDiffsBySession[sessionId] ?? EMPTY_PENDING_DIFFS;
  const findDiff = (sessionId: string, diffId: string) => diffsOf(sessionId).find(({ id }) => id === diffId);

  function setDiffs(sessionId: string, diffs: readonly PendingDiff[]) {
    set((state) => ({
      pendingDiffsBySession: withEntry(state.pendingDiffsBySession, sessionId, diffs.length > 0 ? diffs : null),
    }));
  }

  function setResolve(sessionId: string, resolve: PassageResolve | null) {
    set((state) => ({
      pendingPassageResolveBySession: withEntry(state.pendingPassageResolveBySession, sessionId, resolve),
    }));
  }

  function removeDiff(sessionId: string, diffId: string) {
    setDiffs(
      sessionId,
      diffsOf(sessionId).filter(({ id }) => id !== diffId),
    );
    if (get().pendingPassageResolveBySession[sessionId]?.diffId === diffId) setResolve(sessionId, null);
  }

  /** The author's selection; a conversation that is not in view has no messages to look for it. */
  function anchorOf(sessionId: string, diff: PassageDiff): SelectionAnchor | undefined {
    if (diff.anchor || sessionId !== get().agentSessionId) return diff.anchor;
    return recoverSelectionAnchorFromMessages(get(), diff.originalText, diff.chapterId, diff.filePath);
  }

  function noteAccepted(sessionId: string, diff: PendingDiff) {
    removeDiff(sessionId, diff.id);
    get().noteAnswers(sessionId, [diff], "applied");
  }

  async function once(diff: PendingDiff, work: () => Promise<void>) {
    if (inProgress.has(diff.id)) return;
    inProgress.add(diff.id);
    try {
      await work();
    } finally {
      inProgress.delete(diff.id);
    }
  }

  const accept = (sessionId: string, diff: TextDiff, apply: () => Promise<AcceptOutcome | PassageResolve>) =>
    once(diff, async () => {
      const tabs = get().openFiles.length;
      const outcome = await apply();
      if (outcome === "done") {
        noteAccepted(sessionId, diff);
        if (get().openFiles.length > tabs) void get().refreshWordCount();
      } else if (typeof outcome === "string") {
        tellRefusal(outcome, diff);
      } else if (findDiff(sessionId, diff.id)) {
        setResolve(sessionId, outcome);
      }
    });

  const acceptDocument = (sessionId: string, proposal: DocumentProposal) =>
    once(proposal, async () => {
      const answer = await applyDocument(desktop, get().currentProject?.path ?? "", proposal);
      if (answer.ok) {
        noteAccepted(sessionId, proposal);
        return;
      }
      const key = proposal.kind === "profile" ? "agent.authorProfile.applyFailed" : "agent.settingMd.reapplyFailed";
      const text = translate(get().resolvedLocale, key, { reason: answer.reason ?? "unknown" });
      useToastStore.getState().showToast(text, "error");
    });

  function tellRefusal(refusal: "unreadable" | "unsaved", diff: TextDiff) {
    const name = baseName(diff.filePath ?? (diff.kind === "chapter" ? diff.fileName : (diff.chapterId ?? "")));
    const text =
      refusal === "unreadable"
        ? translate(get().resolvedLocale, "settingPage.docs.openFailed", { name })
        : translate(get().resolvedLocale, "fileEditor.saveFailedToast", { names: name });
    useToastStore.getState().showToast(text, "error");
  }

  async function answerConfirmation(sessionId: string, approved: boolean) {
    const confirm = get().pendingToolConfirmBySession[sessionId];
    if (!confirm) return;
    get().setPendingToolConfirm(sessionId, null);
    get().setAgentRunState(sessionId, { phase: "running" });
    if (get().agentSessionId === sessionId) set({ activeSessionRunning: true });
    try {
      await desktop.resolveAgentConfirmation(sessionId, confirm.callId, approved);
    } catch (error) {
      console.warn("[pending-diffs] an answer to a tool call was not delivered:", error);
      rollbackConfirmResolve(sessionId);
    }
  }

  /** The run may have ended while it waited for the answer. */
  function rollbackConfirmResolve(sessionId: string) {
    get().setAgentRunState(sessionId, { phase: "idle", activity: undefined });
    if (get().agentSessionId === sessionId) set({ activeSessionRunning: false });
    const text = translate(get().resolvedLocale, "agent.confirmResolveFailed");
    useToastStore.getState().showToast(text, "error", CONFIRM_FAILED_MS);
  }

  return {
    pendingDiffsBySession: {},
    pendingToolConfirmBySession: {},
    pendingPassageResolveBySession: {},

    pushPendingDiff: (sessionId, diff) => setDiffs(sessionId, [...diffsOf(sessionId), diff]),
    setPendingToolConfirm: (sessionId, confirm) =>
      set((state) => {
        const known = state.pendingToolConfirmBySession;
        const pendingToolConfirmBySession = withEntry(known, sessionId, confirm);
        return pendingToolConfirmBySession === known ? state : { pendingToolConfirmBySession };
      }),
    clearSessionPending: (sessionId) =>
      set((state) => ({
        pendingDiffsBySession: withoutKey(state.pendingDiffsBySession, sessionId),
        pendingToolConfirmBySession: withoutKey(state.pendingToolConfirmBySession, sessionId),
        pendingPassageResolveBySession: withoutKey(state.pendingPassageResolveBySession, sessionId),
      })),

    async acceptDiff(sessionId, diffId) {
      const diff = findDiff(sessionId, diffId);
      if (!diff) return;
      if (diff.kind === "setting" || diff.kind === "profile") return acceptDocument(sessionId, diff);
      await accept(sessionId, diff, () =>
        diff.kind === "chapter" ? keepWrite(files, diff) : applyPassage(files, diff, anchorOf(sessionId, diff)),
      );
    },

    async resolvePassageAt(sessionId, diffId, candidateIndex) {
      const resolve = get().pendingPassageResolveBySession[sessionId];
      const place = resolve?.candidates[candidateIndex];
      const diff = findDiff(sessionId, diffId);
      if (resolve?.diffId !== diffId || !place || diff?.kind !== "passage") return;
      await accept(sessionId, diff, async () => {
        const outcome = await applyPassageAt(files, diff, resolve.reason, place);
        return outcome === "moved" ? applyPassage(files, diff, anchorOf(sessionId, diff)) : outcome;
      });
    },

    cancelPassageResolve: (sessionId) => setResolve(sessionId, null),

    async rejectDiff(sessionId, diffId) {
      const diff = findDiff(sessionId, diffId);
      if (!diff || inProgress.has(diffId)) return;
      const place = diffsOf(sessionId).indexOf(diff);
      const handedOver = diff.kind === "chapter" ? handOverToNewerWrite(get(), sessionId, diff) : undefined;
      if (handedOver) set({ pendingDiffsBySession: handedOver });
      removeDiff(sessionId, diffId);
      if (diff.kind !== "chapter" || handedOver || (await restoreRejectedWrite(files, diff))) {
        get().noteAnswers(sessionId, [diff], "rejected");
        return;
      }
      if (!isSessionDeleted(sessionId)) setDiffs(sessionId, diffsOf(sessionId).toSpliced(place, 0, diff));
      tellRefusal("unsaved", diff);
    },

    confirmPendingTool: (sessionId) => answerConfirmation(sessionId, true),
    rejectPendingTool: (sessionId) => answerConfirmation(sessionId, false),
  };
};
