import { buildDocxPackage } from "./docx-package";
import { buildMarkdownManuscript, type ManuscriptChapter } from "./markdown-manuscript";
import { buildPlainTextManuscript } from "./plain-manuscript";

export type ManuscriptForm = "md" | "txt" | "docx";

const DOCX = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

const FORMS: Record<ManuscriptForm, (chapters: readonly ManuscriptChapter[]) => Blob> = {
  md: (chapters) => new Blob([buildMarkdownManuscript(chapters)], { type: "text/markdown" }),
  txt: (chapters) => new Blob([buildPlainTextManuscript(chapters)], { type: "text/plain" }),
  docx: (chapters) => new Blob([buildDocxPackage(chapters)], { type: DOCX }),
};

addEventListener("message", ({ data }: MessageEvent<{ form: ManuscriptForm; chapters: ManuscriptChapter[] }>) =>
  postMessage(FORMS[data.form](data.chapters)),
);
