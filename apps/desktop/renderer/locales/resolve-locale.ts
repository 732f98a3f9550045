/*
 * Turns the author's language setting into one that has texts, asking the platform when the
 * setting is "system".
 */
import { availableLocales } from "./message-modules";
import { FALLBACK_LOCALE } from "./translate";

/** The language that the window speaks for the author's setting. */
export function resolveLocale(setting: string): string {
  if (setting === "system") return detectSystemLocale();
  return availableLocales.includes(setting) ? setting : FALLBACK_LOCALE;
}

export function detectSystemLocale(): string {
  const language = typeof navigator === "undefined" ? "" : navigator.language;
  // Variants of Chinese share one set of texts: "zh-TW" also gives "zh-CN".
  return language.toLowerCase().startsWith("zh") ? "zh-CN" : FALLBACK_LOCALE;
}
