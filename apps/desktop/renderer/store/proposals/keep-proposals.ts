import {
  type ConversationProposals,
  errorMessage,
  type FieldPatchEntry,
  type WaitingProposal,
} from "@tessary/shared-contracts";
import { getSessionProject, isSessionDeleted, rememberSessionProject } from "../../agent-panel/events/session-memory";
import type { AppState, AppStore } from "../app-store";
import { draftedChapterOf, putBackPatches } from "../creative-fields/staged-patches";
import { withEntry, withoutKey } from "../keyed-records";

const MAPS = [
  "pendingPatchBySession",
  "pendingDiffsBySession",
  "acceptedPatchesBySession",
  "answeredBySession",
] as const satisfies readonly (keyof AppState)[];

/** The conversations of which the window knows all that is stored, with their projects, and the first look into each. */
interface Known {
  sessions: Map<string, string>;
  projects: Map<string, Promise<void>>;
  /** While proposals are read, what the store tells of them is on the disk already. */
  isReading: boolean;
}

const knownByStore = new WeakMap<AppStore, Known>();

function knownOf(store: AppStore): Known {
  const known = knownByStore.get(store) ?? { sessions: new Map(), projects: new Map(), isReading: false };
  knownByStore.set(store, known);
  return known;
}

/** Hands what waits in a conversation, and what became of the rest, to the main process at every change. */
export function installProposalKeeping(store: AppStore): void {
  store.subscribe((state, before) => {
    if (knownOf(store).isReading || MAPS.every((map) => state[map] === before[map])) return;
    const sessions = new Set(MAPS.flatMap((map) => [...Object.keys(state[map]), ...Object.keys(before[map])]));
    for (const sessionId of sessions) {
      if (MAPS.some((map) => state[map][sessionId] !== before[map][sessionId])) {
        keep(store, sessionId).catch((error) => console.warn("[proposals] not kept:", errorMessage(error)));
      }
    }
  });
}

async function keep(store: AppStore, sessionId: string): Promise<void> {
  const projectPath = getSessionProject(sessionId);
  if (!projectPath) {
    // Its project is gone, and a new one has its place. Should the author open the former again, the conversation is read anew.
    knownOf(store).sessions.delete(sessionId);
    return;
  }
  // A page that was loaded anew in the middle of a turn hears of new proposals before it has read the earlier ones.
  await (knownOf(store).projects.get(projectPath) ?? readProposals(store, projectPath));
  if (isSessionDeleted(sessionId)) return;
  knownOf(store).sessions.set(sessionId, projectPath);
  await store.desktop.keepAgentProposals(projectPath, sessionId, proposalsOf(store.getState(), sessionId));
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
  const projectPath = store.getState().currentProject?.path;
  if (!projectPath) return;
  await readProposals(store, projectPath).catch((error) =>
    console.warn("[proposals] those of earlier are not known:", errorMessage(error)),
  );
}

function readProposals(store: AppStore, projectPath: string): Promise<void> {
  const known = knownOf(store);
  const reading = store.desktop.listAgentProposals(projectPath).then((stored) => {
    known.isReading = true;
    for (const [sessionId, proposals] of Object.entries<ConversationProposals>(stored)) {
      if (isSessionDeleted(sessionId) || known.sessions.get(sessionId) === projectPath) continue;
      // In a copy of the project, the conversation has the same id.
      if (known.sessions.has(sessionId)) forgetShown(store, sessionId);
      known.sessions.set(sessionId, projectPath);
      rememberSessionProject(sessionId, projectPath);
      takeUp(store, sessionId, proposals);
    }
    known.isReading = false;
  });
  if (!known.projects.has(projectPath)) {
    known.projects.set(projectPath, reading);
    reading.catch(() => known.projects.delete(projectPath));
  }
  return reading;
}

function forgetShown({ setState }: AppStore, sessionId: string): void {
  setState((state) => Object.fromEntries(MAPS.map((map) => [map, withoutKey<unknown>(state[map], sessionId)])));
}

/** In front of what has come since the window opened. */
function takeUp({ setState }: AppStore, sessionId: string, { waiting, answered }: ConversationProposals): void {
  const plan = waiting.flatMap((proposal) => (proposal.kind === "plan" ? proposal : []));
  const chapters = waiting.flatMap((proposal) => (proposal.kind === "chapter" ? proposal : []));
  const diffs = waiting.flatMap((proposal) =>
    proposal.kind === "plan" || proposal.kind === "chapter" ? [] : proposal,
  );
  const [first] = plan;
  const patches = first && {
    runId: sessionId,
    createdAt: first.createdAt,
    patches: plan.map(({ patch }) => patch),
  };
  setState(({ pendingPatchBySession, pendingDiffsBySession, answeredBySession, chapterOrigins }) => {
    const known = pendingPatchBySession[sessionId];
    const allDiffs = [...diffs, ...(pendingDiffsBySession[sessionId] ?? [])];
    return {
      pendingPatchBySession: withEntry(
        pendingPatchBySession,
        sessionId,
        (patches ? putBackPatches(known, patches) : known) ?? null,
      ),
      pendingDiffsBySession: withEntry(pendingDiffsBySession, sessionId, allDiffs.length > 0 ? allDiffs : null),
      answeredBySession: { ...answeredBySession, [sessionId]: [...answered, ...(answeredBySession[sessionId] ?? [])] },
      chapterOrigins: {
        ...chapterOrigins,
        ...Object.fromEntries(chapters.map(({ episodeId, chapterId, origin }) => [episodeId ?? chapterId, origin])),
      },
    };
  });
}
