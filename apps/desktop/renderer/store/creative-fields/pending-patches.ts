import {
  errorMessage,
  type FieldPatchEntry,
  type FieldPatchSet,
  type PatchField,
  type ProposalOrigin,
} from "@tessary/shared-contracts";
import { getSessionProject, rememberSessionProject } from "../../agent-panel/events/session-memory";
import { tellKeptDrafts } from "../chapter-review/tell-kept-drafts";
import { waitsForReview } from "../chapter-review/waits-for-review";
import type { CreateSlice } from "../create-slice";
import { flushPendingEditorContent } from "../file-tabs/editor-flush";
import { withoutKey } from "../keyed-records";
import { sameProjectPath } from "../project/project-paths";
import { stillOpen } from "../project/still-open";
import type { FieldSaves } from "./field-saves";
import { createPatchRequests, type SavesByField } from "./patch-requests";
import { acceptedErrors } from "./proposed-structure";
import {
  draftedChapterOf,
  keepPending,
  type PendingPatchEntry,
  putBackPatches,
  stagePatches,
  textKeyOf,
  type WaitingPatch,
} from "./staged-patches";

/** What agents propose for the story, and the author's choice among it. */
export interface PendingPatches {
  /** By conversation, also of projects that are not open. */
  pendingPatchBySession: Record<string, PendingPatchEntry>;
  /** Nothing in place of a patch rejects what waits. */
  setPendingPatch(sessionId: string, patch: FieldPatchSet | null): void;
  /** Patches of the excluded fields go on waiting. */
  rejectPatches(sessionId: string, excludeFields: readonly PatchField[]): void;
  clearPendingPatchFor(sessionId: string): void;
  /** Written chapters on which the author has not decided before the last start. */
  loadWaitingChapters(): Promise<void>;
  /** Without a conversation, the one in view is meant; so it is in `applySelectedPatches`. */
  togglePatchSelection(patchId: string, sessionId?: string): void;
  /** Has what the author selected written, and answers it; `savesOf` tells how its saves end. All others go on waiting. */
  applySelectedPatches(sessionId?: string, excludeFields?: readonly PatchField[]): FieldPatchSet | null;
}

const savesByPatch = new WeakMap<FieldPatchSet, SavesByField>();

/**
 * The saves of what `applySelectedPatches` answered: each resolves to whether all patches of its field were stored. Those
 * that were not are among the pending patches again by then.
 */
export const savesOf = (applied: FieldPatchSet): SavesByField => savesByPatch.get(applied) ?? new Map();

export const createPendingPatches =
  (saves: FieldSaves): CreateSlice<PendingPatches> =>
  (set, get, desktop) => {
    const { sendPatches } = createPatchRequests(saves)(set, get, desktop);

    const setEntry = (sessionId: string, entry: PendingPatchEntry | undefined) =>
      set((state) => {
        const { pendingPatchBySession } = state;
        if (entry) return { pendingPatchBySession: { ...pendingPatchBySession, [sessionId]: entry } };
        const others = withoutKey(pendingPatchBySession, sessionId);
        return others === pendingPatchBySession ? state : { pendingPatchBySession: others };
      });

    /** The window alone forgets: the main process keeps a written chapter until it hears that nobody wants it. */
    function tellRejected(patches: readonly FieldPatchEntry[]) {
      const projectPath = get().currentProject?.path;
      const chapters = patches.flatMap((patch) => draftedChapterOf(patch) ?? []);
      if (!projectPath || chapters.length === 0) return;
      const isStillOpen = stillOpen(get);
      desktop
        .rejectWaitingChapters(projectPath, chapters)
        .then((files) => {
          if (!isStillOpen()) return;
          tellKeptDrafts(get().resolvedLocale, files);
          // The ledgers have forgotten them: a former text can be read again.
          return get().loadChapterDerivationStatus();
        })
        .catch((error) =>
          console.warn("[creativeFields] rejected chapters will be offered again:", errorMessage(error)),
        );
    }

    /** Another text has taken its place, perhaps of another conversation. Answers where the former came from. */
    function withdrawText(projectPath: string, key: string | undefined): ProposalOrigin | undefined {
      let origin: ProposalOrigin | undefined;
      for (const [sessionId, entry] of Object.entries(get().pendingPatchBySession)) {
        // Other books have episodes of the same ids.
        if (!sameProjectPath(getSessionProject(sessionId), projectPath)) continue;
        const { patches } = entry.patch;
        const former = patches.find((patch) => textKeyOf(patch) !== undefined && textKeyOf(patch) === key);
        if (!former) continue;
        origin = former.origin;
        setEntry(
          sessionId,
          keepPending(
            entry,
            patches.filter((patch) => patch !== former),
          ),
        );
      }
      return origin;
    }

    function rejectPatches(sessionId: string, excludeFields: readonly PatchField[]) {
      const entry = get().pendingPatchBySession[sessionId];
      if (!entry) return;
      const { patches } = entry.patch;
      const isExcluded = ({ field }: FieldPatchEntry) => excludeFields.includes(field);
      const rejected = patches.filter((patch) => !isExcluded(patch));
      get().noteAnswers(sessionId, rejected, "rejected");
      setEntry(sessionId, keepPending(entry, patches.filter(isExcluded)));
      tellRejected(rejected);
    }

    return {
      pendingPatchBySession: {},

      setPendingPatch(sessionId, patch) {
        if (patch) setEntry(sessionId, stagePatches(get().pendingPatchBySession[sessionId], patch));
        else rejectPatches(sessionId, []);
      },
      rejectPatches,
      clearPendingPatchFor: (sessionId) => setEntry(sessionId, undefined),

      async loadWaitingChapters() {
        const projectPath = get().currentProject?.path;
        if (!projectPath) return;
        const isStillOpen = stillOpen(get);
        const chapters = await desktop.listWaitingChapters(projectPath).catch((error) => {
          console.warn("[creativeFields] waiting chapters are not known:", errorMessage(error));
          return [];
        });
        if (!isStillOpen()) return;
        for (const { sessionId, createdAt, isReadBack, data } of chapters) {
          rememberSessionProject(sessionId, projectPath);
          const entry = { field: "chapter_candidate", action: "set", data, fieldVersion: 1 } as const;
          const key = textKeyOf({ ...entry, generatedBy: "write_chapter" });
          const origin = withdrawText(projectPath, key) ?? get().chapterOrigins[key ?? ""];
          const patch = { ...entry, generatedBy: "write_chapter", ...(origin && { origin }) };
          // Its review card shows the text already.
          if (!isReadBack && waitsForReview(get(), sessionId)) continue;
          const waiting = { runId: sessionId, createdAt, patches: [patch] };
          setEntry(sessionId, putBackPatches(get().pendingPatchBySession[sessionId], waiting));
        }
      },

      togglePatchSelection(patchId, sessionId = get().agentSessionId ?? "") {
        const entry = get().pendingPatchBySession[sessionId];
        if (!entry) return;
        const toggled = entry.patch.patches.map((patch) =>
          patch.id === patchId ? { ...patch, isSelected: !patch.isSelected } : patch,
        );
        setEntry(sessionId, keepPending(entry, toggled));
      },

      applySelectedPatches(sessionId = get().agentSessionId ?? "", excludeFields = []) {
        // What was typed just before would otherwise be written over what is accepted.
        flushPendingEditorContent();
        const entry = get().pendingPatchBySession[sessionId];
        if (!entry) return null;
        const { patch } = entry;
        const isChosen = ({ isSelected, field }: WaitingPatch) => isSelected && !excludeFields.includes(field);
        const patches = patch.patches.filter(isChosen);
        if (!patches[0] || !saves.areAllowed(patches[0].field)) return null;

        const accepted = acceptedErrors(get().creativeFields.scene_graph, patch.patches);
        setEntry(
          sessionId,
          keepPending(
            entry,
            patch.patches.filter((candidate) => !isChosen(candidate)),
          ),
        );
        const putBack = (refused: FieldPatchSet) =>
          setEntry(sessionId, putBackPatches(get().pendingPatchBySession[sessionId], refused, patch.patches));
        const applied = { ...patch, patches };
        const saved = sendPatches({ ...patch, patches: [...patches, ...accepted] }, putBack);
        savesByPatch.set(applied, saved);
        void get().followAccepted(sessionId, patches, Promise.all(saved.values()));
        return applied;
      },
    };
  };
