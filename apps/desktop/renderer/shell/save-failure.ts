import { translate } from "../locales/translate";
import type { AppStore } from "../store/app-store";
import { baseName } from "../store/project/project-paths";
import type { FlushResult } from "../store/project/project-slice";
import { useToastStore } from "../store/toasts";

/** What could not be saved, in words; undefined when everything was. */
export const saveFailure = ({ failed, error }: FlushResult): string | undefined =>
  error ?? (failed.length > 0 ? fileNames(failed) : undefined);

export const fileNames = (paths: readonly string[]): string => paths.map(baseName).join(", ");

export function showSaveFailure({ getState }: Pick<AppStore, "getState">, reason: string): void {
  const { resolvedLocale } = getState();
  useToastStore.getState().showToast(`${translate(resolvedLocale, "statusBar.saveFailed")} — ${reason}`, "error");
}
