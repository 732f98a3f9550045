import { buildDocxPackage } from "./docx-package";
import { buildMarkdownManuscript, type ManuscriptChapter } from "./markdown-manuscript";
import { buildPlainTextManuscript, plainChapters } from "./plain-manuscript";

const DOCX = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

const FORMS = {
  md: (chapters: readonly ManuscriptChapter[]) =>
    new Blob([buildMarkdownManuscript(chapters)], { type: "text/markdown" }),
  txt: (chapters: readonly ManuscriptChapter[]) =>
    new Blob([buildPlainTextManuscript(chapters)], { type: "text/plain" }),
  docx: (chapters: readonly ManuscriptChapter[]) => new Blob([buildDocxPackage(chapters)], { type: DOCX }),
  /** For printing, chapter by chapter. */
  pdf: plainChapters,
};

export type ExportFormat = keyof typeof FORMS;
export type Manuscript<Format extends ExportFormat> = ReturnType<(typeof FORMS)[Format]>;

addEventListener("message", ({ data }: MessageEvent<{ format: ExportFormat; chapters: ManuscriptChapter[] }>) =>
  postMessage(FORMS[data.format](data.chapters)),
);
