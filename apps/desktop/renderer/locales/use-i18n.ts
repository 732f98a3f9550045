import { getMessages } from "./message-modules";
import { type Lookup, listOf, translate } from "./translate";

export interface I18n {
  t: Lookup;
  /** The texts of a list; none under any other key. */
  tArray(key: string): readonly string[];
  /** Whether the locale has texts of its own. */
  ready: boolean;
}

const lookups = new Map<string, I18n>();

/** The texts for a component: `useI18n(useAppStore((state) => state.resolvedLocale))`. Each locale keeps its `t`. */
export function useI18n(locale: string): I18n {
  let lookup = lookups.get(locale);
  if (!lookup) {
    lookup = {
      t: (key, vars) => translate(locale, key, vars),
      tArray: (key) => listOf(locale, key),
      ready: getMessages(locale) !== undefined,
    };
    lookups.set(locale, lookup);
  }
  return lookup;
}
