import { errorText } from "./error-text";
import { getMessages, isList, type Messages, type MessagesTree } from "./message-modules";

export type TextValues = Readonly<Record<string, string | number>>;

/** The text of a key in one language; the key itself when there is none. Label functions take it as a parameter. */
export type Lookup = (key: string, vars?: TextValues) => string;

export const FALLBACK_LOCALE = "en-US";

/** The text of a dotted key, for code outside components. `locale` is the store's `resolvedLocale` at this moment. */
export function translate(locale: string, key: string, vars?: TextValues): string {
  const message = messageOf(locale, key);
  if (typeof message === "string") return interpolate(message, vars && withKnownReasons(locale, vars));
  return isList(message) ? message.join(", ") : key;
}

/** Values that say why something failed. */
const REASONS = ["reason", "error", "message"];

function withKnownReasons(locale: string, vars: TextValues): TextValues {
  const given = REASONS.filter((name) => typeof vars[name] === "string");
  if (given.length === 0) return vars;
  const t: Lookup = (key, values) => translate(locale, key, values);
  return { ...vars, ...Object.fromEntries(given.map((name) => [name, errorText(String(vars[name]), t)])) };
}

export function listOf(locale: string, key: string): readonly string[] {
  const message = messageOf(locale, key);
  return isList(message) ? message : NO_TEXTS;
}

const NO_TEXTS: readonly string[] = [];

/** Falls back only where the key is absent: a group in the author's language stays one. */
function messageOf(locale: string, key: string): Messages | undefined {
  return get(getMessages(locale), key) ?? get(getMessages(FALLBACK_LOCALE), key);
}

/** Own properties only: parts of keys come from models, and a role named "constructor" has no text. */
export function get(tree: MessagesTree | undefined, key: string): Messages | undefined {
  let message: Messages | undefined = tree;
  for (const name of key.split(".")) {
    if (typeof message !== "object" || isList(message) || !Object.hasOwn(message, name)) return undefined;
    message = message[name];
  }
  return message;
}

/**
 * "{n}" stands for the value, "{n|scene|scenes}" for the first word when the value is 1 and else for the second.
 * Placeholders without a value stay as they are written.
 */
export function interpolate(text: string, vars?: TextValues): string {
  if (!vars) return text;
  return text.replace(/\{(\w+)(?:\|([^{|}]*)\|([^{|}]*))?\}/g, (placeholder, name: string, one = "", many = "") => {
    if (!Object.hasOwn(vars, name)) return placeholder;
    if (!placeholder.includes("|")) return String(vars[name]);
    return String(vars[name]) === "1" ? one : many;
  });
}
