/*
 * Times how text is taken out of EPUB, Word and PDF files. One sample novel is cut into chapters
 * and paragraphs, and the test helpers build the files from these before a clock starts, so only
 * the reading is measured. A last EPUB has extremely deep nesting in place of much text.
 */
import { splitChapters } from "@tessary/shared-contracts";
import { extractEpubText } from "../apps/desktop/shell/main/library/document-reading/epub-text";
import { extractPdfTextLayer } from "../apps/desktop/shell/main/library/document-reading/pdf-text";
import { extractDocxText } from "../apps/desktop/shell/main/library/document-reading/word-text";
import { epubFile, pdfFile, wordFile } from "../tests/support/document-files";
import { sampleNovel } from "../tests/support/sample-project";
import { measure } from "./measure";

const novel = sampleNovel({ seed: 7, chapters: 3_000, charactersPerChapter: 1_700 });
const chapters = splitChapters(novel).chapters.map(({ charStart, charEnd }) => novel.slice(charStart, charEnd));
/**
 * Splits at runs of line breaks, so blank lines between paragraphs do not become paragraphs.
 */
const paragraphs = chapters.map((chapter) => chapter.split(/\n+/));
const book = epubFile(paragraphs.map((lines) => lines.map((line) => `<p>${line}</p>`).join("\n")));
const document = wordFile(paragraphs.flat().map((line) => ["", line]));
/**
 * Breaks lines after 40 characters, as a printed page would. The dot does not match a line break,
 * so the count starts anew on each line: 100 characters become 40, 40 and 20.
 */
const print = pdfFile(chapters.slice(0, 500).map((chapter) => chapter.replace(/.{40}/g, "$&\n")));
/**
 * The elements are opened and never closed, so the single letter lies 100,000 levels deep.
 */
const nested = epubFile([`${"<div>".repeat(100_000)}a`]);

// All in the text thread, where nobody waits for them.
await measure(`text of an EPUB of ${chapters.length} chapters`, () => extractEpubText(book), {
  rounds: 3,
  limitMs: 10_000,
});
await measure("text of the same novel as a Word file", () => extractDocxText(document), { rounds: 3, limitMs: 10_000 });
await measure("text of a PDF of 500 pages", () => extractPdfTextLayer(print), { rounds: 3, limitMs: 10_000 });
// Nearly all of it is the parser's own.
await measure("text of a page with 100,000 nested elements", () => extractEpubText(nested), { rounds: 3 });
