import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import type { TextJob } from "../../ground/text-thread/text-job";
import type { EpubText } from "./epub-text";
import { isGarbled, isOtherContent } from "./garbled-text";
import type { DocumentKind } from "./parse-result";
import type { PdfTextLayer } from "./pdf-text";

// Documents come from anywhere, and some are made to take all memory. The converters are loaded when one is read: most
// sessions need none.

const pdf: TextJob<Uint8Array, PdfTextLayer> = {
  name: "text of a PDF",
  async *answers(bytes) {
    const { extractPdfTextLayer } = await import("./pdf-text");
    yield await extractPdfTextLayer(bytes);
  },
};

const docx: TextJob<Uint8Array, string> = {
  name: "text of a Word file",
  async *answers(bytes) {
    const { extractDocxText } = await import("./word-text");
    yield await extractDocxText(bytes);
  },
};

const epub: TextJob<Uint8Array, EpubText> = {
  name: "text of an EPUB",
  async *answers(bytes) {
    const { extractEpubText } = await import("./epub-text");
    yield extractEpubText(bytes);
  },
};

export interface PlainText {
  content: string;
  isReadable: boolean;
}

/** Undefined for a file that holds something else. */
const text: TextJob<Uint8Array, PlainText | undefined> = {
  name: "text of a text file",
  *answers(bytes) {
    // An interrupted download can end in zeros.
    const content = decodeFileToUtf8(bytes).replaceAll("\0", "");
    yield isOtherContent(bytes, content) ? undefined : { content, isReadable: !isGarbled(content) };
  },
};

export const documentJobs = { pdf, docx, epub, text } satisfies Record<
  Exclude<DocumentKind, "unsupported">,
  TextJob<never, unknown>
>;
