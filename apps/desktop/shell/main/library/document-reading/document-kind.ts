import { extname } from "node:path";
import type { DocumentKind } from "./parse-result";

const KINDS: Readonly<Record<string, DocumentKind>> = {
  ".pdf": "pdf",
  ".docx": "docx",
  ".txt": "text",
  ".md": "text",
  ".markdown": "text",
  ".epub": "epub",
};

/** By the name alone. */
export const classifyDocumentKind = (path: string): DocumentKind => KINDS[extname(path).toLowerCase()] ?? "unsupported";
