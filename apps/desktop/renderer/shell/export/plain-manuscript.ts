import { readHeading } from "@tessary/shared-contracts";
import { htmlToPlain } from "./html-to-plain";
import { type ManuscriptChapter, trimLayout, withTitleLine, withTitleOnce } from "./markdown-manuscript";

export const buildPlainTextManuscript = (chapters: readonly ManuscriptChapter[]): string =>
  plainChapters(chapters).join(BETWEEN_CHAPTERS);

export const BETWEEN_CHAPTERS = "\n\n";

export function plainChapters(chapters: readonly ManuscriptChapter[]): string[] {
  const isEnglish = hasEnglishTitles(chapters);
  let number = 0;
  return chapters.map(withTitleOnce).map(({ title, body }) => {
    // "楔子" and "Epilogue" are no first or last chapter.
    const isNamed = readHeading(title.trim())?.level === "named";
    if (!isNamed) number++;
    return withTitleLine(
      isNamed ? title.trim() : normalizeChapterTitle(title, number, isEnglish),
      stripMarkdownToText(body),
    );
  });
}

/** "GAME OVER" alone makes no Chinese book English. */
const hasEnglishTitles = (chapters: readonly ManuscriptChapter[]): boolean =>
  chapters.some(({ title }) => /\p{Script=Latin}/u.test(title)) &&
  !chapters.some(({ title }) => /\p{Script=Han}/u.test(title));

const COUNTS_ITSELF = /^(?:第.+章|第[\d零〇一二两三四五六七八九十百千]+[回节集话]|chapter\s+\w)/i;

/** "第3章 风起", or "Chapter 3: Fog" in an English book, unless the title counts by itself. */
function normalizeChapterTitle(title: string, count: number, isEnglish: boolean): string {
  const name = title
    .trim()
    .replace(/^#+\s*/, "")
    .trim();
  if (COUNTS_ITSELF.test(name)) return name;
  const [number, separator] = isEnglish ? [`Chapter ${count}`, ": "] : [`第${count}章`, " "];
  return name === "" ? number : number + separator + name;
}

/** What stands behind a backslash is text. Until the marks are gone it travels as characters that no text contains. */
const PUNCTUATION = "!\"#$%&'()*+,-./:;<=>?@[\\]^_`{|}~";
const FIRST_HELD = 0xfdd0;
const hold = (text: string) =>
  text.replace(/[!-/:-@[-`{-~]/g, (mark) => String.fromCharCode(FIRST_HELD + PUNCTUATION.indexOf(mark)));
const holdEscaped = (text: string) => text.replace(/\\([!-/:-@[-`{-~])/g, (_, mark) => hold(mark));
/** A block of code, or a piece of it in a line: its signs are text too. */
const CODE = /^[ \t]*```[^`\n]*\n([\s\S]*?)^[ \t]*```[ \t]*(?:\n|$)|(?<!\\)`([^`\n]+)`/gm;
const holdCode = (text: string) => text.replace(CODE, (_, block, piece) => hold(block ?? piece));
const release = (text: string) =>
  text.replace(/[\uFDD0-\uFDEF]/g, (held) => PUNCTUATION.charAt(held.charCodeAt(0) - FIRST_HELD));

const TARGET = String.raw`\((?:[^()\n]|\([^()\n]*\))*\)`;
const WORD = String.raw`[\p{L}\p{N}_]`;

/**
 * In this order. As in the editor, a mark alone on its line, or several ("*", "* * *"), parts scenes; marks hold only
 * beside the text that they mark; an underscore inside a word is a letter of it.
 */
const MARKS: readonly (readonly [RegExp, string])[] = [
  [/^[ \t]*```[^`\n]*(?:\n|$)/gm, ""],
  [new RegExp(String.raw`!\[[^[\]]*\]${TARGET}`, "g"), ""],
  [new RegExp(String.raw`\[([^[\]]*)\]${TARGET}`, "g"), "$1"],
  [/<((?:https?|mailto):[^\s<>]+)>/gi, "$1"],
  [/^#{1,6}[^\S\n]+(?=\S)/gm, ""],
  [/^>[^\S\n]?/gm, ""],
  [/^[ \t\n]*(?!(?:[-*][ \t]*){3,}$)[-*+][^\S\n]+(?=\S)/gm, ""],
  [/\*\*(?=\S)([^*]*[^*\s])\*\*/g, "$1"],
  [/\*(?=\S)([^*]*[^*\s])\*/g, "$1"],
  [new RegExp(String.raw`(?<!${WORD})__(?=\S)([^_]*[^_\s])__(?!${WORD})`, "gu"), "$1"],
  [new RegExp(String.raw`(?<!${WORD})_(?=\S)([^_]*[^_\s])_(?!${WORD})`, "gu"), "$1"],
  // A backslash that ends a line only breaks it.
  [/\\$/gm, ""],
  [/[ \t]+$/gm, ""],
  [/\n{3,}/g, "\n\n"],
];

export function stripMarkdownToText(markdown: string): string {
  const held = htmlToPlain(holdEscaped(holdCode(markdown)));
  return release(trimLayout(MARKS.reduce((text, [mark, kept]) => text.replace(mark, kept), held)));
}
