/*
 * Keeps two records for the open project: the derivation row of each chapter, and a mark on every
 * chapter that is being read anew. A re-extraction sets the mark, asks the desktop, turns the
 * answer into one toast and perhaps a pending patch, loads all rows again and then drops the mark.
 * A project reset empties both records. Answers that arrive after the project has changed are
 * dropped.
 */
import { type ChapterDerivation, errorMessage, type ReExtractionAnswer } from "@tessary/shared-contracts";
import { parseChainBusyError } from "../../agent-panel/run-busy";
import { type Lookup, type TextValues, translate } from "../../locales/translate";
import { showBusyToast } from "../agent/busy-toast";
import type { CreateSlice } from "../create-slice";
import { withoutKey } from "../keyed-records";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { type ToastLevel, useToastStore } from "../toasts";

export interface ChapterDerivationSlice {
  /** How far summary and synopsis follow each chapter's text, by chapter id. */
  chapterDerivationByChapter: Record<string, ChapterDerivation>;
  /** The chapters that are being read anew. */
  chapterReExtracting: Record<string, boolean>;
  loadChapterDerivationStatus(): Promise<void>;
  /** Has the chapter read anew. What that changes in the settings waits for the author. */
  reExtractChapterDerivation(chapterId: string): Promise<void>;
}

export const createChapterDerivationSlice: CreateSlice<ChapterDerivationSlice> = (set, get, desktop) => {
  registerProjectReset(() => set({ chapterDerivationByChapter: {}, chapterReExtracting: {} }));

  function tell(key: string, level: ToastLevel, duration: number, values?: TextValues) {
    const message = translate(get().resolvedLocale, `writing.derivation.${key}`, values);
    useToastStore.getState().showToast(message, level, duration);
  }

  // Patches win over landed fields, and one toast is shown either way: an answer with 2 patches
  // and 1 field stages the patches and announces n = 2, without a word about the field.
  function takeStorySync({ storySyncReview, storySyncLanded }: ReExtractionAnswer) {
    const patches = storySyncReview?.patches ?? [];
    const fields = storySyncLanded?.fields ?? [];
    if (patches.length > 0) {
      const { agentSessionId: runId, setPendingPatch } = get();
      // Pending patches are filed under the agent session's id, so without a session they are not
      // staged and the author is only warned.
      if (!runId) {
        tell("noSession", "warning", 7000);
      } else {
        setPendingPatch(runId, { runId, createdAt: new Date().toISOString(), patches });
        tell("reviewStaged", "info", 7000, { n: patches.length });
      }
    } else if (fields.length > 0) {
      const t: Lookup = (key) => translate(get().resolvedLocale, key);
      const names = fields.map((field) => t(`creative.tabs.${field}`)).join(t("common.listSeparator"));
      tell("landed", "success", 6000, { fields: names });
    } else {
      tell("done", "success", 5000);
    }
  }

  return {
    chapterDerivationByChapter: {},
    chapterReExtracting: {},

    async loadChapterDerivationStatus() {
      const projectPath = get().currentProject?.path;
      // Taken before the request, so that the check after it refers to the project that asked.
      const isStillOpen = stillOpen(get);
      let chapters: ChapterDerivation[] = [];
      try {
        // Without a project, or when the request fails, the list stays empty and the rows shown so
        // far are cleared.
        if (projectPath) ({ chapters } = await desktop.chapterDerivationStatus({ projectPath }));
      } catch (error) {
        console.warn("[loadChapterDerivationStatus]", errorMessage(error));
      }
      if (!isStillOpen()) return;
      set({ chapterDerivationByChapter: Object.fromEntries(chapters.map((row) => [row.chapterId, row])) });
    },

    async reExtractChapterDerivation(chapterId) {
      const projectPath = get().currentProject?.path;
      if (!projectPath || get().chapterReExtracting[chapterId]) return;
      const isStillOpen = stillOpen(get);
      // Set before the first await, so a second call for this chapter returns early while other
      // chapters can still start.
      set((state) => ({ chapterReExtracting: { ...state.chapterReExtracting, [chapterId]: true } }));
      try {
        const answer = await desktop.reExtractChapter({ projectPath, chapterId });
        if (!isStillOpen()) return;
        const busy = answer.ok ? undefined : parseChainBusyError([answer.reason]);
        if (busy) {
          showBusyToast(get, busy);
        } else if (!answer.ok) {
          tell("failed", "error", 7000, { reason: answer.reason || "unknown" });
        } else {
          takeStorySync(answer);
          // The mark stays until the new rows are in. A failed load is caught in there and does
          // not count as a failed extraction.
          await get().loadChapterDerivationStatus();
        }
      } catch (error) {
        if (isStillOpen()) tell("failed", "error", 7000, { reason: errorMessage(error) });
      } finally {
        // The next project has marks of its own.
        if (isStillOpen()) {
          // Works on the state of this moment, which keeps marks that other chapters got
          // meanwhile.
          set((state) => ({ chapterReExtracting: withoutKey(state.chapterReExtracting, chapterId) }));
        }
      }
    },
  };
};
