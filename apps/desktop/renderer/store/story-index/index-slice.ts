/*
 * Holds what the settings show of the two search indexes and runs their rebuilds through the
 * desktop bridge. Both rebuild actions go through one helper, which marks the index as busy, waits
 * for the reply, tells the author the outcome and reads the status again. The helper and the
 * status reader take a `stillOpen` check before their first wait and ask it afterwards, so that a
 * late answer does not touch the state of another project.
 */
import { errorMessage, type IndexRebuildReply, type IndexStatus } from "@tessary/shared-contracts";
import { FALLBACK_LOCALE, type TextValues, translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { type ToastLevel, useToastStore } from "../toasts";

/** The search indexes, for the settings. Failures are shown to the author. */
export interface KbIndexSlice {
  /**
   * Null until the first answer, after a project reset, and when the desktop has no
   * `getIndexStatus`.
   */
  indexStatus: IndexStatus | null;
  indexLoading: boolean;
  indexRebuilding: "craft" | "story" | null;

  fetchIndexStatus(): Promise<void>;
  rebuildCraftIndex(): Promise<void>;
  rebuildStoryIndex(): Promise<void>;
}

export const createKbIndexSlice: CreateSlice<KbIndexSlice> = (set, get, desktop) => {
  registerProjectReset(() => set(noStatus));

  const locale = () => get().resolvedLocale || FALLBACK_LOCALE;
  const show = (text: string, level: ToastLevel) => useToastStore.getState().showToast(text, level);
  const toast = (level: ToastLevel, key: string, values?: TextValues) => show(translate(locale(), key, values), level);

  /** A member that is missing answers nothing. */
  async function rebuild(
    index: "craft" | "story",
    successKey: string,
    request: () => Promise<IndexRebuildReply> | undefined,
  ) {
    const isStillOpen = stillOpen(get);
    set({ indexRebuilding: index });
    try {
      const reply = await request();
      // `indexRebuilding` is left alone here, since it may by now belong to the next project.
      if (!isStillOpen()) return;
      if (reply?.ok) toast("success", successKey, { n: reply.reindexed });
      else if (reply) show(rebuildErrorMessage(locale(), reply.error, ""), "error");
      // Read after a refused rebuild too, and before the busy mark goes. It handles its own
      // failures, so they do not reach the catch below.
      await get().fetchIndexStatus();
    } catch (error) {
      console.warn(`[story-index] rebuild of "${index}":`, errorMessage(error));
      if (isStillOpen()) show(rebuildErrorMessage(locale(), "operation-failed", ""), "error");
    }
    if (isStillOpen()) set({ indexRebuilding: null });
  }

  return {
    ...noStatus,

    async fetchIndexStatus() {
      const isStillOpen = stillOpen(get);
      const projectId = get().currentProject?.projectId;
      set({ indexLoading: true });
      try {
        const indexStatus = (await desktop.getIndexStatus?.(projectId ? { projectId } : {})) ?? null;
        if (isStillOpen()) set({ indexStatus, indexLoading: false });
      } catch (error) {
        if (!isStillOpen()) return;
        toast("error", "kbIndex.statusLoadFailed", { reason: errorMessage(error) });
        // The status that was read before stays on view.
        set({ indexLoading: false });
      }
    },

    rebuildCraftIndex: () => rebuild("craft", "kbIndex.rebuildCraftSuccess", () => desktop.rebuildCraftKb?.()),

    async rebuildStoryIndex() {
      const projectId = get().currentProject?.projectId;
      if (!projectId) toast("error", "kbIndex.errorNoProjectPath");
      else await rebuild("story", "kbIndex.rebuildStorySuccess", () => desktop.rebuildStoryIndex?.({ projectId }));
    },
  };
};

/**
 * Read when the slice is created and at each reset, so the slice cannot be created before this
 * module has loaded.
 */
const noStatus = { indexStatus: null, indexLoading: false, indexRebuilding: null };

const REBUILD_ERROR_KEYS: Readonly<Record<string, string>> = {
  "no-embedding-model": "kbIndex.errorNoEmbeddingModel",
  "no-project-path": "kbIndex.errorNoProjectPath",
  "sweep-in-progress": "kbIndex.errorSweepInProgress",
  "operation-failed": "kbIndex.errorOperationFailed",
};

export function rebuildErrorMessage(locale: string, error: string, fallback: string): string {
  // `Object.hasOwn` keeps a code such as "toString" from finding an inherited member.
  const key = Object.hasOwn(REBUILD_ERROR_KEYS, error) ? REBUILD_ERROR_KEYS[error] : undefined;
  // An unknown code "x" gives the fallback "Disk full" if that is passed, and the general failure
  // text if the fallback is empty. A known code ignores the fallback.
  return !key && fallback ? fallback : translate(locale, key ?? "kbIndex.errorOperationFailed");
}
