import { errorMessage, type FieldPatchEntry, type FieldPatchSet, type PatchField } from "@tessary/shared-contracts";
import { rememberSessionProject } from "../../agent-panel/events/session-memory";
import { tellKeptDrafts } from "../chapter-review/tell-kept-drafts";
import { waitsForReview } from "../chapter-review/waits-for-review";
import type { CreateSlice } from "../create-slice";
import { withoutKey } from "../keyed-records";
import { stillOpen } from "../project/still-open";
import { withAcceptedErrors } from "./accepted-errors";
import { diffAddedNodeIds } from "./added-scenes";
import type { FieldSaves } from "./field-saves";
import { type FieldValues, writeField } from "./field-values";
import { createPatchRequests, isWholeField, type SavesByField } from "./patch-requests";
import {
  draftedChapterOf,
  keepPending,
  type PendingPatchEntry,
  patchDedupKey,
  putBackPatches,
  stagePatches,
} from "./staged-patches";
import { withNewEntries } from "./undo";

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
  togglePatchSelection(field: PatchField, sessionId?: string): void;
  /**
   * Writes what the author selected, and answers it; `savesOf` tells how its saves end. Patches of the excluded fields go
   * on waiting, as do selected ones whose field has been written since they were proposed; all others are gone.
   */
  applySelectedPatches(sessionId?: string, excludeFields?: readonly PatchField[]): FieldPatchSet | null;
}

const savesByPatch = new WeakMap<FieldPatchSet, SavesByField>();

/**
 * The saves of what `applySelectedPatches` answered: each resolves to whether it succeeded. A field that is missing was
 * not sent. Drafted chapters and decisions that could not be stored are among the pending patches again by then.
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

    /** One change, so that no page ever sees a half of it. */
    function writeInWindow(patches: readonly FieldPatchEntry[]) {
      const whole = patches.filter(isWholeField);
      if (whole.length === 0) return;
      set((state) => {
        const written = whole.reduce<FieldValues>(
          (values, { field, data, fieldVersion: version }) =>
            writeField(values, field, data, { version, source: "agent" }),
          state,
        );
        const steps = whole.map(({ field, data }) => ({ field, before: state.creativeFields[field], after: data }));
        const shown = state.pendingStructureHighlight;
        const added = diffAddedNodeIds(state.creativeFields.scene_graph, written.creativeFields.scene_graph);
        return {
          ...written,
          ...withNewEntries(state, steps),
          pendingStructureHighlight: added.length > 0 ? [...new Set([...shown, ...added])] : shown,
        };
      });
    }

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

    /** Another text has taken its place, perhaps of another conversation. */
    function withdrawText(key: string) {
      for (const [sessionId, { patch }] of Object.entries(get().pendingPatchBySession)) {
        const others = patch.patches.filter((candidate) => patchDedupKey(candidate) !== key);
        if (others.length < patch.patches.length) setEntry(sessionId, keepPending(patch, others));
      }
    }

    function rejectPatches(sessionId: string, excludeFields: readonly PatchField[]) {
      const entry = get().pendingPatchBySession[sessionId];
      if (!entry) return;
      const { patch } = entry;
      const isExcluded = ({ field }: FieldPatchEntry) => excludeFields.includes(field);
      setEntry(sessionId, keepPending(patch, patch.patches.filter(isExcluded)));
      tellRejected(patch.patches.filter((candidate) => !isExcluded(candidate)));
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
          const entry = { field: "chapter_candidate", action: "set", data, fieldVersion: 1 } as const;
          const patch = { ...entry, generatedBy: "write_chapter" };
          withdrawText(patchDedupKey(patch));
          // Its review card shows the text already.
          if (!isReadBack && waitsForReview(get(), sessionId)) continue;
          rememberSessionProject(sessionId, projectPath);
          const waiting = { runId: sessionId, createdAt, patches: [patch] };
          setEntry(sessionId, putBackPatches(get().pendingPatchBySession[sessionId], waiting));
        }
      },

      togglePatchSelection(field, sessionId = get().agentSessionId ?? "") {
        const entry = get().pendingPatchBySession[sessionId];
        if (!entry) return;
        const { selections } = entry;
        setEntry(sessionId, { ...entry, selections: { ...selections, [field]: !selections[field] } });
      },

      applySelectedPatches(sessionId = get().agentSessionId ?? "", excludeFields = []) {
        const entry = get().pendingPatchBySession[sessionId];
        if (!entry) return null;
        const { patch, selections, issues } = entry;
        const isExcluded = ({ field }: FieldPatchEntry) => excludeFields.includes(field);
        const chosen = patch.patches.filter((candidate) => selections[candidate.field] && !isExcluded(candidate));
        if (chosen[0] && !saves.areAllowed(chosen[0].field)) return null;
        const selected = chosen.filter(saves.isUpToDate);
        const isKept = (candidate: FieldPatchEntry) =>
          isExcluded(candidate) || (chosen.includes(candidate) && !selected.includes(candidate));

        const written = selected.map((candidate) => withAcceptedErrors(candidate, issues));
        writeInWindow(written);
        setEntry(sessionId, keepPending(patch, patch.patches.filter(isKept)));
        tellRejected(patch.patches.filter((candidate) => !isKept(candidate) && !selected.includes(candidate)));
        if (selected.length === 0) return null;

        const applied = { ...patch, patches: selected };
        const putBack = (refused: FieldPatchSet) =>
          setEntry(sessionId, putBackPatches(get().pendingPatchBySession[sessionId], refused));
        savesByPatch.set(applied, sendPatches({ ...patch, patches: written }, putBack));
        return applied;
      },
    };
  };
