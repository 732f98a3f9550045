import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join, sep } from "node:path";
import { getDocument, type PDFDocumentProxy, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { joinLines, linesAsGiven, linesOfPage, type PdfLine } from "./pdf-lines";
import { countNonBlank, SCANNED_PAGE_CHAR_THRESHOLD } from "./scanned-text";
import { isWrittenDownwards, turnedPiece } from "./vertical-pdf-page";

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
  const texts: PdfLine[][] = [];
  const scannedPages: number[] = [];
  let total = 0;
  for (let number = 1; number <= pages; number++) {
    const lines = await readPage(document, number);
    const length = countNonBlank(lines.map(({ text }) => text).join(""));
    if (length < SCANNED_PAGE_CHAR_THRESHOLD) scannedPages.push(number);
    total += length;
    texts.push(lines);
  }
  const avgCharsPerPage = total / pages;
  return {
    kind: avgCharsPerPage < SCANNED_PAGE_CHAR_THRESHOLD ? "scanned" : "text",
    pages,
    text: joinLines(texts).trim(),
    avgCharsPerPage,
    scannedPages,
  };
}

async function readPage(document: PDFDocumentProxy, number: number): Promise<PdfLine[]> {
  const page = await document.getPage(number);
  try {
    const { items, styles } = await page.getTextContent();
    const texts = items.flatMap((item) => {
      if (!("str" in item)) return [];
      return { ...item, str: withoutRadicals(item.str), isVertical: styles[item.fontName]?.vertical === true };
    });
    if (isWrittenDownwards(texts)) return linesOfPage(texts.map(turnedPiece));
    const isPlain = texts.every(({ transform, isVertical }) => !transform[1] && !isVertical);
    if (!isPlain) return linesAsGiven(texts.map(({ str, hasEOL }) => str + (hasEOL ? "\n" : "")).join(""));
    return linesOfPage(
      texts.map(({ str, transform, width }) => {
        const [, , slant = 0, height = 0, x = 0, y = 0] = transform as number[];
        return { text: str, x, end: x + width, y, size: Math.hypot(slant, height) };
      }),
    );
  } finally {
    page.cleanup();
  }
}

/** Printed by a browser, a character can become the radical that looks like it. */
const CHARACTERS_OF_RADICALS =
  "⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻬齐⻮齿⻰龙⻳龟⺟母⺠民⻄西⻁虎⻗雨";

function withoutRadicals(text: string): string {
  // Two dashes in a row can be one sign of the font.
  return text.replaceAll("⸺", "——").replace(/[\u2E80-\u2FD5]/g, (radical) => {
    const at = CHARACTERS_OF_RADICALS.indexOf(radical);
    return at === -1 ? radical.normalize("NFKC") : CHARACTERS_OF_RADICALS.charAt(at + 1);
  });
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
