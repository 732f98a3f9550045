import { getMessages, isList, type Messages, type MessagesTree } from "./message-modules";
import type { Lookup } from "./translate";

/** The main process writes the texts of `told` in this language, most of them word for word. */
const WRITTEN_IN = "zh-CN";
/** How it says the others. */
const inOtherWords = import.meta.glob<string>("./as-written.yaml", { import: "default", eager: true });

interface Sentence {
  /** Within `told`. */
  name: string;
  text: string;
  pattern?: RegExp;
  /** Its longest part between two values, which finds out at once most texts that are something else. */
  core: string;
}

/**
 * What the main process has written for the author, in the language of the window: why it refuses something, what it notes
 * beside an answer. Such a sentence may have lain in a conversation or a ledger for years, so it is known by its words.
 * `group` narrows down which ones can be meant. Undefined for any other text.
 */
export function toldText(text: string, t: Lookup, group = ""): string | undefined {
  for (const sentence of sentences()) {
    const { name, core } = sentence;
    if (!name.startsWith(group) || !text.includes(core)) continue;
    // Only now: there are hundreds of them, and few are ever met.
    sentence.pattern ??= patternOf(sentence.text);
    const found = sentence.pattern.exec(text);
    if (!found) continue;
    const values = Object.entries(found.groups ?? {}).map(([value, words]) => [value, valueText(words, t)]);
    return t(`told.${name}`, Object.fromEntries(values));
  }
  return undefined;
}

/** What the questions of a deconstruction are called, by the pass that asks them. */
const QUESTIONS: readonly (readonly [name: RegExp, pass: string])[] = [
  [/^词典分类$/, "p1a"],
  [/^p1b .+提取$/, "p1b"],
  [/^别名裁决$/, "p1c"],
  [/^canon 装配$/, "p2"],
  [/^p3a .+打标$/, "p3a"],
  [/ 问题单$|^风格分析$/, "p4"],
  [/^书级读法|^细批第|^章评（/, "p5"],
  [/^p6 落卡整理$/, "p6"],
];

/** The name of a pass, another such sentence, or several names. */
function valueText(words: string, t: Lookup): string {
  const pass = /^p\d[abc]?$/.exec(words)?.[0] ?? QUESTIONS.find(([name]) => name.test(words))?.[1];
  if (pass) return t(`decon.pass.${pass}`);
  const names = words.split("、").flatMap((name) => toldText(name, t) ?? []);
  return names.length === words.split("、").length
    ? names.join(t("common.listSeparator"))
    : (toldText(words, t) ?? words);
}

let known: readonly Sentence[] | undefined;

/** Those that say most come first: another may be no more than their end. */
function sentences(): readonly Sentence[] {
  known ??= [getMessages(WRITTEN_IN)?.told, asWritten()]
    .flatMap((texts) => textsIn(texts, ""))
    .map(({ name, text }) => ({ name, text, core: longestPart(text), length: lengthOf(text) }))
    .sort((one, other) => other.length - one.length);
  return known;
}

export const asWritten = (): MessagesTree => JSON.parse(inOtherWords["./as-written.yaml"] ?? "{}");

const VALUE = /\{(\w+)\}/;

function textsIn(messages: Messages | undefined, name: string): { name: string; text: string }[] {
  if (typeof messages === "string") return [{ name, text: messages }];
  if (isList(messages)) return messages.map((text) => ({ name, text }));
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
