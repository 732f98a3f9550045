import mammoth from "mammoth";
import { isTextOfDocx, unpackedDocx } from "./docx-jobs";
import { headingStyleMap } from "./word-styles";
import { epubHtmlToText } from "./xhtml-text";

const withoutPictures = mammoth.images.imgElement(async () => ({ src: "" }));

/** Headings come as Markdown, and footnotes behind the text. */
export async function extractDocxText(bytes: Uint8Array): Promise<string> {
  const buffer = unpackedDocx(bytes, { isWanted: isTextOfDocx, areListsKept: false });
  const options = { convertImage: withoutPictures, styleMap: headingStyleMap(buffer) };
  const { value: html } = await mammoth.convertToHtml({ buffer }, options);
  return epubHtmlToText(withPlainNotes(withPlainContents(html)));
}

/** Each note begins with its number in the text, and has no arrow back to it. */
function withPlainNotes(html: string): string {
  let number = 0;
  return html
    .replace(/<li id="[^"]*(?:foot|end)note-[^"]*"><p>/g, () => `<li><p>[${++number}]`)
    .replace(/<a href="#[^"]*note-ref-[^"]*">↑<\/a>/g, "");
}

/** A contents page sets its page numbers apart with a tab, which would be lost. */
const withPlainContents = (html: string): string => html.replace(/\t(?=\d+(?:<\/a>)?<\/p>)/g, "……");
