import type { NumberOfParagraph } from "./word-numbering";

const RUBY = /<w:ruby>.*?<\/w:ruby>/gs;
const RUBY_PARTS = /<w:rt>(.*?)<\/w:rt>.*?<w:rubyBase>(.*?)<\/w:rubyBase>/s;
/** Some are empty: a date that only Word fills in. */
const OTHER_CONTAINERS = /(<\/?)w:(?:fldSimple|bdo|dir)(?=[ />])(?:[^>"]|"[^"]*")*?(\/?>)/g;
/** What they were before a tracked change. */
const FORMER_PROPERTIES = /<w:pPrChange .*?<\/w:pPrChange>/gs;
/** In older files a chapter can begin behind one, within the last paragraph of the chapter before. */
const OTHER_BREAKS = /<w:(?:cr|br w:type="page") ?\/>/g;
/** What becomes of "---" or "***" as the author types it: a line of its own, or one below the paragraph before. */
const DRAWN_RULE = /<w:pict>\s*<v:rect [^>]*o:hr="t"[^>]*\/>\s*<\/w:pict>/g;
const RULED_PARAGRAPH = /<w:pPr>(?:(?!<\/w:pPr>).)*?<w:pBdr>\s*<w:bottom (?!w:val="n)[^>]*>\s*<\/w:pBdr>.*?<\/w:p>/
  .source;
/** Word draws the line below the last one, for example where the author has divided the paragraph since. */
const RULED_PARAGRAPHS = new RegExp(`${RULED_PARAGRAPH}(?:\\s*<w:p(?: [^>]*)?>\\s*${RULED_PARAGRAPH})*`, "gs");
const LIST = /<w:numPr>.*?<\/w:numPr>/s;
const PARAGRAPH_PROPERTIES = /<w:pPr>.*?<\/w:pPr>/gs;
const runOf = (text: string): string => `<w:r><w:t>${text}</w:t></w:r>`;

/**
 * The XML of a Word text in elements that the converter knows. It drops all others with the words that they hold, such as
 * those with their reading above them, and tells headings by their style alone.
 */
export function inKnownWordMarkup(xml: string, numberOf: NumberOfParagraph): string {
  return xml
    .replace(RUBY, (ruby) => {
      const [, reading = "", word = ""] = RUBY_PARTS.exec(ruby) ?? [];
      return word + runOf("（") + reading + runOf("）");
    })
    .replace(OTHER_CONTAINERS, "$1w:smartTag$2")
    .replace(OTHER_BREAKS, "<w:br/>")
    .replace(FORMER_PROPERTIES, "")
    .replace(DRAWN_RULE, "<w:t>---</w:t>")
    .replace(RULED_PARAGRAPHS, `$&<w:p>${runOf("---")}</w:p>`)
    .replace(PARAGRAPH_PROPERTIES, (properties) => {
      const number = numberOf(properties);
      // The converter would count it once more.
      return number ? withOutlineStyle(properties.replace(LIST, "")) + runOf(number) : withOutlineStyle(properties);
    });
}

function withOutlineStyle(properties: string): string {
  const level = /<w:outlineLvl w:val="([0-5])" ?\/>/.exec(properties)?.[1];
  if (level === undefined) return properties;
  const style = `<w:pStyle w:val="${outlineStyleId(Number(level) + 1)}"/>`;
  return properties.replace(/<w:pStyle [^>]*>/, "").replace("<w:pPr>", `<w:pPr>${style}`);
}

/** Stands for the place in the outline that a paragraph has by itself. Counted from 1. */
export const outlineStyleId = (depth: number): string => `OutlineLevel${depth}`;
