/*
 * Builds the manuscript away from the window's thread. Messages with lists of chapters fill one
 * shared array; a message with a format name builds the result from what has arrived and posts it
 * back.
 */
import { buildDocxPackage } from "./docx-package";
import type { ExportFormat } from "./export-formats";
import { buildMarkdownManuscript, type ManuscriptChapter } from "./markdown-manuscript";
import { buildPlainTextManuscript, plainChapters } from "./plain-manuscript";
import { printableParts } from "./print";

const DOCX = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

const FORMS = {
  md: (chapters: readonly ManuscriptChapter[]) =>
    new Blob([buildMarkdownManuscript(chapters)], { type: "text/markdown" }),
  txt: (chapters: readonly ManuscriptChapter[]) =>
    new Blob([buildPlainTextManuscript(chapters)], { type: "text/plain" }),
  docx: (chapters: readonly ManuscriptChapter[]) => new Blob([buildDocxPackage(chapters)], { type: DOCX }),
  /** What is printed at once. */
  pdf: (chapters: readonly ManuscriptChapter[]) =>
    printableParts(plainChapters(chapters)).map((part) => new Blob([part], { type: "text/plain" })),
} satisfies Record<ExportFormat, unknown>;

/**
 * Follows from the table above: Blob for "md", "txt" and "docx", Blob[] for "pdf". An annotation
 * in place of "satisfies" would lose that difference.
 */
export type Manuscript<Format extends ExportFormat> = ReturnType<(typeof FORMS)[Format]>;

/**
 * Nothing empties this list, so one worker serves one manuscript; chapters of a second would
 * follow those of the first.
 */
const chapters: ManuscriptChapter[] = [];

/** The chapters come first, some at a time, and then the format. */
addEventListener("message", ({ data }: MessageEvent<ManuscriptChapter[] | ExportFormat>) => {
  if (typeof data === "string") postMessage(FORMS[data](chapters));
  else chapters.push(...data);
});
