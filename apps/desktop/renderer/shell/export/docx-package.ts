/*
 * Packs the manuscript into the smallest set of parts that makes a Word document: a list of
 * content types, a relationship that points to the main part, and the main part itself. The text
 * is the plain-text manuscript, so headings and emphasis get no Word styles here. It is cut at its
 * line breaks, each line becomes one paragraph element, and the page setup closes the body. The
 * three strings then go to the archive writer, which returns the bytes.
 */
import type { ManuscriptChapter } from "./markdown-manuscript";
import { buildPlainTextManuscript } from "./plain-manuscript";
import { createZip } from "./zip";

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const PACKAGES = "http://schemas.openxmlformats.org/package/2006";
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006";
const MAIN = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
const RELATIONSHIPS_TYPE = "application/vnd.openxmlformats-package.relationships+xml";
const DOCUMENT_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml";

/**
 * The part name here, the target in the relationships and the entry name in the archive must all
 * keep naming the same document.
 */
const CONTENT_TYPES = [
  `<Types xmlns="${PACKAGES}/content-types">`,
  `<Default Extension="rels" ContentType="${RELATIONSHIPS_TYPE}"/>`,
  '<Default Extension="xml" ContentType="application/xml"/>',
  `<Override PartName="/word/document.xml" ContentType="${DOCUMENT_TYPE}"/>`,
  "</Types>",
].join("");

const RELATIONSHIPS = [
  `<Relationships xmlns="${PACKAGES}/relationships">`,
  `<Relationship Id="rId1" Type="${OFFICE}/relationships/officeDocument" Target="word/document.xml"/>`,
  "</Relationships>",
].join("");

/** A4 with margins of one inch, in twentieths of a point. */
const PAGE =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440"/></w:sectPr>';

/** The manuscript as a Word file. */
export const buildDocxPackage = (chapters: readonly ManuscriptChapter[]): Uint8Array<ArrayBuffer> =>
  createZip([
    { name: "[Content_Types].xml", content: DECLARATION + CONTENT_TYPES },
    { name: "_rels/.rels", content: DECLARATION + RELATIONSHIPS },
    { name: "word/document.xml", content: buildDocumentXml(chapters) },
  ]);

/** One paragraph for each line. */
export function buildDocumentXml(chapters: readonly ManuscriptChapter[]): string {
  // Chapters are joined by a blank line, which becomes an empty paragraph here.
  const paragraphs = buildPlainTextManuscript(chapters).split("\n").map(paragraph).join("");
  return `${DECLARATION}<w:document xmlns:w="${MAIN}"><w:body>${paragraphs}${PAGE}</w:body></w:document>`;
}

/** A single one of them, and no program opens the file. */
const FORBIDDEN_IN_XML = /[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu;
const REFERENCES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

function paragraph(line: string): string {
  // Forbidden characters go first, then the marks are replaced in a single pass, so the "&" of a
  // new "&lt;" is not escaped again.
  const text = line.replace(FORBIDDEN_IN_XML, "").replace(/[&<>"]/g, (mark) => REFERENCES[mark] ?? mark);
  // Without the preserve attribute, Word may drop blanks at the ends of a line, such as an
  // indentation.
  return text === "" ? "<w:p/>" : `<w:p><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`;
}
