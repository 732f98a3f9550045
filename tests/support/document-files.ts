/*
 * Builds small PDF, Word and EPUB files in memory, so that document readers can be tried on real
 * formats without stored samples. The PDF is assembled by hand as text, with object numbers and
 * byte offsets computed along the way. The other two are zip archives whose XML parts refer to
 * each other by fixed paths and ids. Texts are placed into the XML as they stand, so callers have
 * to escape characters such as `&` and `<` themselves.
 */
import { strToU8, zipSync } from "fflate";

/** A PDF with a page for each text. As in many Chinese PDFs, the font is named and not contained. */
export function pdfFile(pages: readonly string[]): Buffer {
  // An object's number is its position plus one. The first four are fixed, so page `at` is object
  // 5 + 2 × `at` and its content the one after: the second page is 7, its content 8.
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, at) => `${5 + 2 * at} 0 R`).join(" ")}] >>`,
    "<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>",
    "<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >> /DW 1000 /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /Ascent 880 /Descent -120 /ItalicAngle 0 /StemV 93 /CapHeight 880 /FontBBox [-25 -254 1000 880] >> >>",
  ];
  for (const text of pages) {
    // The font's encoding reads two-byte codes with the high byte first, while Node writes the low
    // byte first, hence the swap: 好 (U+597D) becomes `<597d>`. `T*` then moves down by the 14
    // points that `TL` sets.
    const lines = text.split("\n").map((line) => `<${Buffer.from(line, "utf16le").swap16().toString("hex")}> Tj T*`);
    const content = `BT /F1 12 Tf 14 TL 50 780 Td ${lines.join("\n")} ET`;
    const resources = "/Resources << /Font << /F1 3 0 R >> >>";
    // The length is read before the push. For the first page it is 4, so the page becomes object 5
    // and points to its content as 6.
    objects.push(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] ${resources} /Contents ${objects.length + 2} 0 R >>`,
      `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    );
  }
  let file = "%PDF-1.4\n";
  // Each object's offset is taken just before it is appended, so the order matters. The first lies
  // at 9, right after the header line. Characters can be counted as bytes because the texts are in
  // hex and the rest is ASCII.
  const places = objects.map((object, at) => {
    const place = file.length;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, "0")} 00000 n \n`;
  });
  // The table counts one more than the objects, for the free entry 0 that has to lead it. Each
  // entry is exactly 20 bytes long, including the space before the line break.
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join("")}`;
  // `file` does not contain the table yet, so its length is the offset at which `xref` begins.
  const end = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Buffer.from(file + table + end, "latin1");
}

/**
 * The least that a Word file is made of. Headings have the style "Heading1", or the author's own "Chapter". `notes` are
 * footnotes, referred to as 1, 2, ….
 */
export function wordFile(
  paragraphs: readonly [style: string, text: string][],
  notes: readonly string[] = [],
): Uint8Array {
  const main = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
  const packages = "http://schemas.openxmlformats.org/package/2006";
  const office = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  // One paragraph with one run each. The style is given by id, so it has to match a `w:styleId` in
  // the styles part to have an effect.
  const body = paragraphs.map(
    ([style, text]) => `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`,
  );
  const type = "application/vnd.openxmlformats-officedocument.wordprocessingml";
  return zipSync({
    "[Content_Types].xml": strToU8(
      `<Types xmlns="${packages}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="${type}.document.main+xml"/><Override PartName="/word/styles.xml" ContentType="${type}.styles+xml"/></Types>`,
    ),
    "_rels/.rels": strToU8(
      `<Relationships xmlns="${packages}/relationships"><Relationship Id="r1" Type="${office}/officeDocument" Target="word/document.xml"/></Relationships>`,
    ),
    "word/_rels/document.xml.rels": strToU8(
      `<Relationships xmlns="${packages}/relationships"><Relationship Id="r1" Type="${office}/styles" Target="styles.xml"/></Relationships>`,
    ),
    "word/styles.xml": strToU8(
      `<w:styles xmlns:w="${main}"><w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/></w:style><w:style w:type="paragraph" w:styleId="Chapter"><w:name w:val="章名"/><w:basedOn w:val="Heading1"/></w:style></w:styles>`,
    ),
    "word/footnotes.xml": strToU8(
      `<w:footnotes xmlns:w="${main}">${notes.map((note, at) => `<w:footnote w:id="${at + 1}"><w:p><w:r><w:t>${note}</w:t></w:r></w:p></w:footnote>`).join("")}</w:footnotes>`,
    ),
    "word/document.xml": strToU8(`<w:document xmlns:w="${main}"><w:body>${body.join("")}</w:body></w:document>`),
  });
}

/** A book whose pages hold the given XHTML; `files` come beside its own or replace them. */
export function epubFile(
  pages: readonly string[],
  files: Readonly<Record<string, string | Uint8Array>> = {},
): Uint8Array {
  // The ids `p0`, `p1`, … tie the manifest to the spine, which sets the reading order. The paths
  // are relative to the folder of `content.opf`, so `Text/0.xhtml` is stored as
  // `OEBPS/Text/0.xhtml`.
  const items = pages.map((_, at) => `<item id="p${at}" href="Text/${at}.xhtml" media-type="application/xhtml+xml"/>`);
  // `files` is spread last, so an entry with the path of a built-in part replaces it, for instance
  // `OEBPS/content.opf` to give the book another manifest.
  const all: Record<string, string | Uint8Array> = {
    "META-INF/container.xml":
      '<container><rootfiles><rootfile full-path="OEBPS/content.opf" media-type="application/oebps-package+xml"/></rootfiles></container>',
    "OEBPS/content.opf": `<package><manifest>${items.join("")}</manifest><spine>${pages.map((_, at) => `<itemref idref="p${at}"/>`).join("")}</spine></package>`,
    ...Object.fromEntries(
      pages.map((page, at) => [
        `OEBPS/Text/${at}.xhtml`,
        `<?xml version="1.0"?><!DOCTYPE html><html><head><title/></head><body>${page}</body></html>`,
      ]),
    ),
    ...files,
  };
  // Strings are encoded as UTF-8 and bytes pass unchanged, which lets `files` carry images or
  // deliberately odd encodings.
  const bytesOf = (content: string | Uint8Array) => (typeof content === "string" ? strToU8(content) : content);
  return zipSync(Object.fromEntries(Object.entries(all).map(([name, content]) => [name, bytesOf(content)])));
}
