/*
 * Puts a failed save into words in the author's language. An error of the flush itself goes before
 * the list of files, and that list gives more than the name where a tab is in conflict with the
 * disk. Store and locale are read at each call, so the wording fits the present state of the tabs.
 */
import { errorText } from "../locales/error-text";
import { type Lookup, translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import { conflictTitle } from "../store/file-tabs/file-tab";
import { baseName } from "../store/project/project-paths";
import type { FlushResult } from "../store/project/project-slice";
import { useToastStore } from "../store/toasts";

/** What could not be saved, in words; undefined when everything was. */
export const saveFailure = (store: Pick<AppStore, "getState">, { failed, error }: FlushResult): string | undefined =>
  error ?? (failed.length > 0 ? unsavedFiles(store, failed) : undefined);

export const fileNames = (paths: readonly string[]): string => paths.map(baseName).join(", ");

/** The same with what the author has to decide about a file first, as its banner says it. */
export function unsavedFiles({ getState }: Pick<AppStore, "getState">, paths: readonly string[]): string {
  const { openFiles, resolvedLocale } = getState();
  const t: Lookup = (key, values) => translate(resolvedLocale, key, values);
  const describe = (path: string) => {
    const tab = openFiles.find((file) => file.path === path);
    // A file without a tab, or whose tab has no conflict, is given by name alone. With two failed
    // files and one conflict, the result is a bare name, a comma and a full reason.
    if (!tab?.externalState) return baseName(path);
    return t("fileEditor.notSavedBecause", { name: baseName(path), reason: t(conflictTitle(tab)) });
  };
  return paths.map(describe).join(", ");
}

export function showSaveFailure({ getState }: Pick<AppStore, "getState">, reason: string): void {
  const { resolvedLocale } = getState();
  const t: Lookup = (key, values) => translate(resolvedLocale, key, values);
  useToastStore.getState().showToast(`${t("statusBar.saveFailed")} — ${errorText(reason, t)}`, "error");
}
