import { getMessages, type Messages } from "./message-modules";
import type { Lookup } from "./translate";

/** The texts `told` hold what the main process writes, word for word in its own language. */
const WRITTEN_IN = "zh-CN";

interface Sentence {
  /** Within `told`. */
  name: string;
  pattern: RegExp;
  /** Its longest part between two values, which finds out at once most texts that are something else. */
  core: string;
}

/**
 * What the main process has written for the author, in the language of the window: why it refuses something, what it notes
 * beside an answer. Such a sentence may have lain in a conversation or a ledger for years, so it is known by its words.
 * `group` narrows down which ones can be meant. Undefined for any other text.
 */
export function toldText(text: string, t: Lookup, group = ""): string | undefined {
  for (const { name, pattern, core } of sentences()) {
    if (!name.startsWith(group) || !text.includes(core)) continue;
    const found = pattern.exec(text);
    if (!found) continue;
    const values = Object.entries(found.groups ?? {}).map(([value, words]) => [value, valueText(words, t)]);
    return t(`told.${name}`, Object.fromEntries(values));
  }
  return undefined;
}

/** Another such sentence, or several names. */
function valueText(words: string, t: Lookup): string {
  const names = words.split("、").flatMap((name) => toldText(name, t) ?? []);
  return names.length === words.split("、").length
    ? names.join(t("common.listSeparator"))
    : (toldText(words, t) ?? words);
}

let known: readonly Sentence[] | undefined;

/** Those that say most come first: another may be no more than their end. */
function sentences(): readonly Sentence[] {
  known ??= textsIn(getMessages(WRITTEN_IN)?.told, "")
    .map(({ name, text }) => ({ name, pattern: patternOf(text), core: longestPart(text), length: lengthOf(text) }))
    .sort((one, other) => other.length - one.length);
  return known;
}

const VALUE = /\{(\w+)\}/;

function textsIn(messages: Messages | undefined, name: string): { name: string; text: string }[] {
  if (typeof messages === "string") return [{ name, text: messages }];
  return Object.entries(messages ?? {}).flatMap(([key, inner]) => textsIn(inner, name ? `${name}.${key}` : key));
}

function patternOf(text: string): RegExp {
  const parts = text
    .split(VALUE)
    .map((part, at) => (at % 2 ? `(?<${part}>[^]*?)` : part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")));
  return new RegExp(`^${parts.join("")}$`);
}

export const wordsOf = (text: string): string[] => text.split(VALUE).filter((_, at) => at % 2 === 0);
const longestPart = (text: string): string =>
  wordsOf(text).reduce((one, other) => (other.length > one.length ? other : one));
const lengthOf = (text: string): number => wordsOf(text).join("").length;
