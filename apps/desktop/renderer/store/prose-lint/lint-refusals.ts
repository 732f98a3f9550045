/*
 * Turns an error code of the lint into a sentence in the author's language, and can show it as a
 * toast.
 */
import { FALLBACK_LOCALE, translate } from "../../locales/translate";
import { useToastStore } from "../toasts";

const TEXT_KEYS: Readonly<Record<string, string>> = {
  "no-project": "lint.errorNoProject",
  "project-not-found": "lint.errorProjectNotFound",
  "engine-unavailable": "lint.errorEngine",
  "invalid-patches": "lint.errorInvalidPatches",
};

/** Why the lint refused, for the author. `fallback` is its own message. */
export function lintErrorMessage(locale: string, error: string, fallback: string): string {
  // Own keys only: "constructor" would otherwise find what every object inherits.
  const key = Object.hasOwn(TEXT_KEYS, error) ? TEXT_KEYS[error] : undefined;
  if (key) return translate(locale, key);
  // "operation-failed" tells the author nothing, so it is never shown itself; any other unknown
  // code replaces an empty fallback.
  const reason = error === "operation-failed" ? fallback : fallback || error;
  return translate(locale, "lint.errorOperation", { reason });
}

export const toastError = (locale: string | undefined, error: string, message = ""): void =>
  useToastStore.getState().showToast(lintErrorMessage(locale || FALLBACK_LOCALE, error, message), "error");
