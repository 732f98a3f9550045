import type { Lookup } from "../../locales/translate";

/** The text of `key`, or `fallback` without a key or without a text for it. */
export function textOr(fallback: string, key: string | undefined, t: Lookup): string {
  const text = key ? t(key) : "";
  return text && text !== key ? text : fallback;
}
