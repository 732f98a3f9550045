import { type TextValues, translate } from "../locales/translate";
import type { AppStore } from "./app-store";
import { type ToastLevel, useToastStore } from "./toasts";

/** A short message to the author, in the language of the window. */
export function tellAuthor(
  { getState }: Pick<AppStore, "getState">,
  level: ToastLevel,
  key: string,
  values: TextValues = {},
  duration?: number,
): void {
  useToastStore.getState().showToast(translate(getState().resolvedLocale, key, values), level, duration);
}

/** For texts that say what to do, which takes longer to read than what has happened. */
export const INSTRUCTION_MS = 12_000;
