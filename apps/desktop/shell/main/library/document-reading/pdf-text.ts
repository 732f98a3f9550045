import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, sep } from "node:path";
import { getDocument, type PDFDocumentProxy, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { countNonBlank, SCANNED_PAGE_CHAR_THRESHOLD } from "./scanned-text";

/** The text that a PDF itself holds. */
export interface PdfTextLayer {
  kind: "text" | "scanned";
  pages: number;
  text: string;
  avgCharsPerPage: number;
  /** Numbers of the pages without text, from 1. */
  scannedPages: number[];
}

export async function extractPdfTextLayer(bytes: Uint8Array): Promise<PdfTextLayer> {
  const loading = getDocument({
    // It takes what it is given away from the caller.
    data: new Uint8Array(bytes),
    verbosity: VerbosityLevel.ERRORS,
    standardFontDataUrl: resolveExtractorFolder("standard_fonts"),
    // Without these, a Chinese text whose fonts are not in the file is silently empty.
    cMapUrl: resolveExtractorFolder("cmaps"),
    cMapPacked: true,
  });
  try {
    return await readPages(await loading.promise);
  } finally {
    await loading.destroy().catch(() => undefined);
  }
}

async function readPages(document: PDFDocumentProxy): Promise<PdfTextLayer> {
  const pages = document.numPages;
  if (pages <= 0) throw new Error("PDF 无可读页面");
  const texts: string[] = [];
  const scannedPages: number[] = [];
  let total = 0;
  for (let number = 1; number <= pages; number++) {
    const text = await readPage(document, number);
    const length = countNonBlank(text);
    if (length < SCANNED_PAGE_CHAR_THRESHOLD) scannedPages.push(number);
    total += length;
    texts.push(text);
  }
  const avgCharsPerPage = total / pages;
  return {
    kind: avgCharsPerPage < SCANNED_PAGE_CHAR_THRESHOLD ? "scanned" : "text",
    pages,
    text: texts.join("\n\n").trim(),
    avgCharsPerPage,
    scannedPages,
  };
}

async function readPage(document: PDFDocumentProxy, number: number): Promise<string> {
  const page = await document.getPage(number);
  try {
    const { items } = await page.getTextContent();
    return items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
  } finally {
    page.cleanup();
  }
}

/** Data that the extractor brings along, and reads as it needs it. */
function resolveExtractorFolder(name: string): string | undefined {
  try {
    const extractor = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
    const folder = join(extractor, name);
    return existsSync(folder) ? `${folder.replaceAll(sep, "/")}/` : undefined;
  } catch {
    return undefined;
  }
}
