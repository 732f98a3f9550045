import type { DocParserKind } from "@tessary/shared-contracts";

/** The road by which a document's text was read. Materials keep it in their provenance. */
export type ParseRoute =
  | `endpoint-${DocParserKind}`
  | "builtin-pdftext"
  | "builtin-docx"
  | "builtin-epub"
  | "direct-read";

export type DocumentKind = "pdf" | "docx" | "text" | "epub" | "unsupported";

export interface ParsedDocument {
  ok: true;
  content: string;
  via: ParseRoute;
  kind: DocumentKind;
  /** For the author. */
  notes: string[];
  /** Of a PDF whose own text was read. */
  pages?: number;
  /** Numbers of the pages that hold a picture and no text. */
  scannedPages?: number[];
  /** The text looks as if it had another encoding. */
  nonUtf8?: true;
  /** An EPUB of pictures. */
  scanned?: true;
}

interface Refusal<Reason extends string> {
  ok: false;
  reason: Reason;
  /** For the author. */
  error: string;
}

export type ParseFailure =
  | Refusal<"missing" | "empty" | "read-failed">
  | (Refusal<"unsupported" | "parse-failed"> & { kind: DocumentKind })
  | (Refusal<"too-large-pdf"> & { kind: DocumentKind; bytes: number })
  | (Refusal<"scanned"> & { pages: number; scannedPages: number[]; avgCharsPerPage: number; notes: string[] });

export type ParseResult = ParsedDocument | ParseFailure;
