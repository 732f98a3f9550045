import {
  type ConversationProposals,
  errorMessage,
  type FieldPatchEntry,
  type WaitingProposal,
} from "@tessary/shared-contracts";
import { getSessionProject, isSessionDeleted, rememberSessionProject } from "../../agent-panel/events/session-memory";
import type { AppState, AppStore } from "../app-store";
import { draftedChapterOf } from "../creative-fields/staged-patches";
import { withEntry } from "../keyed-records";
import { stillOpen } from "../project/still-open";

const MAPS = [
  "pendingPatchBySession",
  "pendingDiffsBySession",
  "acceptedPatchesBySession",
  "answeredBySession",
] as const satisfies readonly (keyof AppState)[];

/** While proposals are read, what the store tells of them is on the disk already. */
const readingStores = new WeakSet<AppStore>();

/** Hands what waits in a conversation, and what became of the rest, to the main process at every change. */
export function installProposalKeeping(store: AppStore): void {
  store.subscribe((state, before) => {
    if (readingStores.has(store) || MAPS.every((map) => state[map] === before[map])) return;
    const sessions = new Set(MAPS.flatMap((map) => [...Object.keys(state[map]), ...Object.keys(before[map])]));
    for (const sessionId of sessions) {
      if (MAPS.some((map) => state[map][sessionId] !== before[map][sessionId])) keep(store, sessionId);
    }
  });
}

function keep({ getState, desktop }: AppStore, sessionId: string): void {
  const projectPath = getSessionProject(sessionId);
  if (!projectPath || isSessionDeleted(sessionId)) return;
  desktop
    .keepAgentProposals(projectPath, sessionId, proposalsOf(getState(), sessionId))
    .catch((error) => console.warn("[proposals] not kept:", errorMessage(error)));
}

function proposalsOf(state: AppState, sessionId: string): ConversationProposals {
  const { patches = [], createdAt = "" } = state.pendingPatchBySession[sessionId]?.patch ?? {};
  const accepted = state.acceptedPatchesBySession[sessionId] ?? [];
  const diffs = state.pendingDiffsBySession[sessionId] ?? [];
  return {
    waiting: [
      ...[...accepted, ...patches].flatMap((patch) => waitingPatch(patch, createdAt)),
      // What a tool has written is in its file: it stays there unless the author takes it back.
      ...diffs.flatMap((diff) => (diff.kind === "chapter" ? [] : diff)),
    ],
    answered: [...(state.answeredBySession[sessionId] ?? [])],
  };
}

function waitingPatch(patch: FieldPatchEntry, createdAt: string): WaitingProposal[] {
  const drafted = draftedChapterOf(patch);
  if (!drafted) return [{ kind: "plan", createdAt, patch }];
  return patch.origin ? [{ kind: "chapter", ...drafted, origin: patch.origin }] : [];
}

/** Lays before the author again what waited when the window last closed. */
export async function loadProposals(store: AppStore): Promise<void> {
  const { getState, desktop } = store;
  const projectPath = getState().currentProject?.path;
  if (!projectPath) return;
  const isStillOpen = stillOpen(getState);
  const stored = await desktop.listAgentProposals(projectPath).catch((error) => {
    console.warn("[proposals] those of earlier are not known:", errorMessage(error));
    return {};
  });
  if (!isStillOpen()) return;
  readingStores.add(store);
  for (const [sessionId, proposals] of Object.entries<ConversationProposals>(stored)) {
    // The window knows it better.
    if (isSessionDeleted(sessionId) || MAPS.some((map) => getState()[map][sessionId])) continue;
    rememberSessionProject(sessionId, projectPath);
    takeUp(store, sessionId, proposals);
  }
  readingStores.delete(store);
}

function takeUp(
  { getState, setState }: AppStore,
  sessionId: string,
  { waiting, answered }: ConversationProposals,
): void {
  const patches = waiting.flatMap((proposal) => (proposal.kind === "plan" ? proposal : []));
  const chapters = waiting.flatMap((proposal) => (proposal.kind === "chapter" ? proposal : []));
  const diffs = waiting.flatMap((proposal) =>
    proposal.kind === "plan" || proposal.kind === "chapter" ? [] : proposal,
  );
  const [first] = patches;
  if (first) {
    const { createdAt } = first;
    getState().setPendingPatch(sessionId, { runId: sessionId, createdAt, patches: patches.map(({ patch }) => patch) });
  }
  setState(({ pendingDiffsBySession, answeredBySession, chapterOrigins }) => ({
    pendingDiffsBySession: withEntry(pendingDiffsBySession, sessionId, diffs.length > 0 ? diffs : null),
    answeredBySession: { ...answeredBySession, [sessionId]: answered },
    chapterOrigins: {
      ...chapterOrigins,
      ...Object.fromEntries(chapters.map(({ episodeId, chapterId, origin }) => [episodeId ?? chapterId, origin])),
    },
  }));
}
