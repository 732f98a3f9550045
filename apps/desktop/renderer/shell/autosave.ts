import { errorMessage } from "@tessary/shared-contracts";
import type { AppStore } from "../store/app-store";
import { flushPendingEditorContent } from "../store/file-tabs/editor-flush";
import { isUnsaved } from "../store/file-tabs/file-tab";
import { saveFailure } from "./save-failure";

/** Sent on the window by whoever wants the unsaved tabs saved at once. */
export const AUTOSAVE_RETRY_EVENT = "brimel:autosave-retry";

export const AUTOSAVE_DEBOUNCE_FALLBACK_MS = 1500;

/** Each key puts the save off. Who never pauses is saved after this many intervals all the same. */
const MAX_INTERVALS_PUT_OFF = 4;

/** A disk that was full or away may take what is left by now. */
const RETRY_MS = 5000;

/**
 * Saves edited tabs once the typing pauses and when the author turns to another program. For authors who save by hand, a
 * copy beside the file then keeps what they typed. Ends with the returned function.
 */
export function startAutoSave(store: Pick<AppStore, "getState" | "subscribe">): () => void {
  const { getState } = store;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let firstPutOffAt: number | undefined;
  let isSaving = false;

  function putOff() {
    clearTimeout(timer);
    const interval = getState().autoSaveInterval || AUTOSAVE_DEBOUNCE_FALLBACK_MS;
    const now = Date.now();
    firstPutOffAt ??= now;
    const latest = firstPutOffAt + MAX_INTERVALS_PUT_OFF * interval;
    timer = setTimeout(saveNow, Math.min(interval, Math.max(0, latest - now)));
  }

  function saveNow() {
    clearTimeout(timer);
    firstPutOffAt = undefined;
    const { autoSaveEnabled, currentProject, keepUnsavedCopies, openFiles, saveStatus } = getState();
    if (!currentProject) return;
    // A save waits for as long as another program writes the file.
    if (!autoSaveEnabled || isSaving) {
      keepUnsavedCopies(true);
      return;
    }
    if (!openFiles.some(isUnsaved)) {
      // The tab that could not be saved may have been closed, or have taken the text from the disk.
      if (saveStatus === "error") void saveTheRest();
      return;
    }
    isSaving = true;
    void saveWhileTyping();
  }

  async function saveWhileTyping() {
    const failure = saveFailure(store, await getState().flushDirty(true));
    isSaving = false;
    // What came meanwhile is saved after the next pause, and counted then.
    if (failure !== undefined || getState().openFiles.some(isUnsaved)) return;
    await getState()
      .refreshWordCount(true)
      .catch((error) => console.warn("[autosave] the words were not counted:", errorMessage(error)));
  }

  function saveAll() {
    flushPendingEditorContent();
    saveNow();
  }

  /** The status may also tell of details or fields, which no tab holds. */
  function retry() {
    if (!getState().hasDirtyFiles()) {
      void saveTheRest();
      return;
    }
    saveNow();
    void getState().saveUnwrittenFields();
  }

  function retryWhatFailed() {
    const { currentProject, openFiles, saveStatus, unwrittenFields } = getState();
    const unsaved = openFiles.filter(isUnsaved);
    // Which text of a file is to stay is for the author to decide.
    const waitsForAuthor = unsaved.length > 0 && unsaved.every(({ externalState }) => externalState);
    if (!currentProject) return;
    if (unwrittenFields().length > 0 || (saveStatus === "error" && !waitsForAuthor)) retry();
  }

  async function saveTheRest() {
    const failure = saveFailure(store, await getState().flushDirty());
    if (failure === undefined && getState().saveStatus === "error") getState().setSaveStatus("idle");
  }

  const unsubscribe = store.subscribe((state, former) => {
    if (state.openFiles !== former.openFiles || state.autoSaveEnabled !== former.autoSaveEnabled) putOff();
  });
  const retries = setInterval(retryWhatFailed, RETRY_MS);
  window.addEventListener("blur", saveAll);
  window.addEventListener(AUTOSAVE_RETRY_EVENT, retry);
  return () => {
    clearTimeout(timer);
    clearInterval(retries);
    unsubscribe();
    window.removeEventListener("blur", saveAll);
    window.removeEventListener(AUTOSAVE_RETRY_EVENT, retry);
  };
}
