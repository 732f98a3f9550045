import { nameOf } from "../../locales/name-of";
import type { Lookup } from "../../locales/translate";

/** The text of `key`; without one, the name of the id. */
export function textOr(id: string, key: string | undefined, t: Lookup): string {
  const text = key ? t(key) : "";
  return text && text !== key ? text : nameOf(id, t);
}
