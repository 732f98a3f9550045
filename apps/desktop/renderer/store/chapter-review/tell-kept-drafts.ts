import { translate } from "../../locales/translate";
import { useToastStore } from "../toasts";

const KEPT_TOAST_MS = 8000;

/** Where the author finds drafts that they had corrected, now that none of them waits any more. */
export function tellKeptDrafts(locale: string, files: readonly string[]): void {
  for (const file of files) {
    useToastStore.getState().showToast(translate(locale, "agent.correctedDraftKept", { file }), "info", KEPT_TOAST_MS);
  }
}
