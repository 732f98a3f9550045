import { readRegularFileSync } from "@tessary/desktop-agent";
import { unzipSync, zipSync } from "fflate";
import { type TextJob, TextLimitError } from "../../ground/text-thread/text-job";
import { inKnownWordMarkup } from "./known-word-markup";
import { BETWEEN_CELLS, CELL_MAX_CHARS } from "./table-rows";
import { createWordNumbering } from "./word-numbering";

// A Word file can come from anywhere, so it is converted where it can do no harm. The converters take a while to load,
// and most sessions need none.

export const docxToHtmlJob: TextJob<string, string> = {
  name: "Word file to HTML",
  async *answers(path) {
    yield await convertDocxToHtml(path);
  },
};

export const docxToMarkdownJob: TextJob<string, string> = {
  name: "Word file to Markdown",
  async *answers(path) {
    const { default: TurndownService } = await import("turndown");
    // Underscores mark nothing inside a word, and Han characters are letters.
    const converter = new TurndownService({ headingStyle: "atx", codeBlockStyle: "fenced", emDelimiter: "*" });
    const escapeMarks = converter.escape;
    converter.escape = (text) =>
      escapeMarks(text)
        .replace(LOOKS_LIKE_HTML, "\\$&")
        .replace(TILDES_THAT_STRIKE_OUT, (tildes) => tildes.replaceAll("~", "\\~"));
    converter.addRule("ruling", {
      filter: (node) => node.nodeName === "P" && RULING.test(node.textContent ?? ""),
      replacement: (_text, node) => `\n\n${node.textContent?.trim()}\n\n`,
    });
    converter.addRule("struck out", { filter: ["s", "del"], replacement: (text) => `~~${text}~~` });
    // A photo would stand there as millions of letters, and be counted as words. The Word file keeps it.
    converter.addRule("pictures", { filter: "img", replacement: () => "" });
    converter.addRule("footnotes", {
      filter: (node) => node.nodeName === "A" && /^#/.test(node.getAttribute("href") ?? ""),
      replacement: (text) => (text === BACK_TO_TEXT ? "" : text),
    });
    converter.addRule("headings of several lines", {
      filter: (node) => node.nodeName === "BR" && /^H\d$/.test(node.parentNode?.nodeName ?? ""),
      replacement: () => " ",
    });
    converter.addRule("cells", { filter: ["td", "th"], replacement: cellText });
    converter.addRule("rows", { filter: "tr", replacement: (text) => `\n\n${text.trim()}\n\n` });
    const html = (await convertDocxToHtml(path, { ignoreEmptyParagraphs: false }))
      .replace(BREAKS_AT_EDGES, "")
      .replaceAll(SOFT_HYPHEN, "");
    yield converter.turndown(markScenes(html)).replaceAll(`${BLANK_LINE}\n\n`, "\n");
  },
};

/** The editor has no tables: each row is a paragraph, but for those that lay out a page. */
function cellText(text: string, cell: HTMLElement): string {
  const row = [...(cell.parentNode?.childNodes ?? [])];
  if (row.length === 1 || row.some(({ textContent }) => (textContent?.length ?? 0) > CELL_MAX_CHARS)) {
    return `\n\n${text}\n\n`;
  }
  const words = text
    .replaceAll(BLANK_LINE, "")
    .trim()
    .replace(/\s*\n\s*/g, " ");
  return cell.previousSibling ? BETWEEN_CELLS + words : words;
}

/** Mostly those that begin a page, in the heading of its chapter. */
const BREAKS_AT_EDGES =
  /(?<=<(?:p|h[1-6])>(?:<(?:em|strong|s)>)*)(?:<br \/>)+|(?:<br \/>)+(?=(?:<\/(?:em|strong|s)>)*<\/(?:p|h[1-6])>)/g;
const RULES_BELOW_HEADINGS = /(?<=<\/h[1-6]>)<p>---<\/p>/g;
/** Is not seen, and hides its word from every search. */
const SOFT_HYPHEN = "\u00AD";
const BACK_TO_TEXT = "↑";

/** The converter leaves a tag or an entity that the author has typed, and Markdown would take it for one. */
const LOOKS_LIKE_HTML = /<(?=[a-z/!?])|&(?=#?\w+;)/gi;
/** Parts scenes in Word and in Markdown alike. */
const RULING = /^\s*(?:(?:\*\s*){3,}|(?:-\s*){3,})$/;
const TILDES_THAT_STRIKE_OUT = /~~+(?=.*~~)/g;

/** Stands for one while the converter, which would drop it, is at work. */
const BLANK_LINE = "\uFDD0";

/** Empty paragraphs part scenes and stay, unless the author leaves one below every paragraph. */
function markScenes(html: string): string {
  const gaps = html.match(/<\/p>(?:<p>\s*<\/p>)*(?=<p>)/g) ?? [];
  const usual = gaps.filter((gap) => gap !== "</p>").length > gaps.length / 2 ? 1 : 0;
  return html.replace(/(?<=<\/p>)(?:<p>\s*<\/p>)+(?=<p>)/g, (gap) =>
    `<p>${BLANK_LINE}</p>`.repeat(gap.split("</p>").length - 1 - usual),
  );
}

async function convertDocxToHtml(path: string, options?: { ignoreEmptyParagraphs: boolean }): Promise<string> {
  const [{ default: mammoth }, { headingStyleMap }] = await Promise.all([import("mammoth"), import("./word-styles")]);
  const buffer = unpackedDocx(readRegularFileSync(path));
  const { value: html } = await mammoth.convertToHtml({ buffer }, { ...options, styleMap: headingStyleMap(buffer) });
  return html.replace(RULES_BELOW_HEADINGS, "");
}

const MEGABYTE = 1024 * 1024;
const MOST_UNPACKED_BYTES = 256 * MEGABYTE;
/** With all its markup, a text of several million characters stays below. */
const LONGEST_TEXT_BYTES = 60_000_000;

/** All that is needed to read it without its pictures. */
export const isTextOfDocx = (partName: string): boolean => /\.(xml|rels)$/i.test(partName);

/** For the author. */
export const DOCX_LOCKED = "DOCX 有密码保护，请先去掉密码再放进来";
/** With a password, Word puts the whole file into a part of this name in a file of its older format. */
const ENCRYPTED_PART = Buffer.from("EncryptedPackage", "utf16le");

const HOLDS_WORDS = /^word\/(?:document\d*|footnotes|endnotes)\.xml$/;

/**
 * The same file without compression. The thread's limit does not count what is unpacked, and a small file can unpack to
 * any size, also one that it does not admit to: here a part never grows beyond the size that the file gives for it.
 */
export function unpackedDocx(
  docx: Uint8Array,
  { isWanted = () => true, areListsKept = true }: { isWanted?(name: string): boolean; areListsKept?: boolean } = {},
): Buffer {
  const isArchive = docx[0] === "P".charCodeAt(0);
  if (!isArchive && Buffer.from(docx).includes(ENCRYPTED_PART)) throw new Error(DOCX_LOCKED);
  let size = 0;
  const parts = unzipSync(docx, {
    filter({ name, size: packedSize, originalSize }) {
      if (!isWanted(name)) return false;
      // Many parts can claim the same bytes.
      size += Math.max(packedSize, originalSize);
      const isTooLong = originalSize > LONGEST_TEXT_BYTES && isTextOfDocx(name);
      if (isTooLong || size > MOST_UNPACKED_BYTES) throw new TextLimitError("The Word file unpacks to too much");
      return true;
    },
  });
  const textOf = (name: string) => Buffer.from(parts[name] ?? []).toString();
  const numbering = textOf("word/numbering.xml");
  const numberOf = createWordNumbering(numbering, textOf("word/styles.xml"), areListsKept);
  // The converter would count the paragraphs of these styles once more.
  if (numbering) parts["word/numbering.xml"] = Buffer.from(numbering.replace(/<w:pStyle [^>]*>/g, ""));
  for (const name of Object.keys(parts)) {
    if (HOLDS_WORDS.test(name)) parts[name] = Buffer.from(inKnownWordMarkup(textOf(name), numberOf));
  }
  return Buffer.from(zipSync(parts, { level: 0 }));
}
