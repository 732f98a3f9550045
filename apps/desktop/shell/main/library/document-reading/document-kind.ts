import { extname } from "node:path";
import { formatNames, MATERIAL_EXTENSIONS, type MaterialFormat, type SubtitleFormat } from "@tessary/shared-contracts";
import type { DocumentKind } from "./parse-result";

/** Subtitles are read with the times that stand in them, and are no documents. */
type DocumentFormat = Exclude<MaterialFormat, SubtitleFormat>;

const KINDS: Readonly<Record<DocumentFormat, DocumentKind>> = {
  pdf: "pdf",
  docx: "docx",
  txt: "text",
  md: "text",
  epub: "epub",
};
const DOCUMENT_FORMATS = Object.keys(KINDS) as DocumentFormat[];

export const DOCUMENT_FORMAT_NAMES = formatNames(DOCUMENT_FORMATS);

/** By the name alone. */
export function classifyDocumentKind(path: string): DocumentKind {
  const extension = extname(path).toLowerCase();
  const format = DOCUMENT_FORMATS.find((each) => MATERIAL_EXTENSIONS[each].includes(extension));
  return format ? KINDS[format] : "unsupported";
}
