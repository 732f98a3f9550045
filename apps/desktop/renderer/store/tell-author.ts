import { errorText } from "../locales/error-text";
import { type Lookup, type TextValues, translate } from "../locales/translate";
import type { AppStore } from "./app-store";
import { type ToastLevel, useToastStore } from "./toasts";

/** Values that say why something failed. */
const REASONS = ["reason", "error", "message"];

/** A short message to the author, in the language of the window. */
export function tellAuthor(
  { getState }: Pick<AppStore, "getState">,
  level: ToastLevel,
  key: string,
  values: TextValues = {},
): void {
  const t: Lookup = (name, named) => translate(getState().resolvedLocale, name, named);
  const told = Object.entries(values).map(([name, value]) => [
    name,
    REASONS.includes(name) ? errorText(String(value), t) : value,
  ]);
  useToastStore.getState().showToast(t(key, Object.fromEntries(told)), level);
}
