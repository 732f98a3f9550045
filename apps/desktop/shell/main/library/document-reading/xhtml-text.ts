import { between } from "@tessary/shared-contracts";
import { load } from "cheerio/slim";
import { createTableRows } from "./table-rows";

type HtmlNode = ReturnType<ReturnType<typeof load>["root"]>[0]["children"][number];
type HtmlElement = Extract<HtmlNode, { attribs: unknown }>;

const SKIPPED = new Set(["script", "style", "head", "title", "svg", "noscript", "template", "rp"]);
const PARAGRAPHS = new Set(
  (
    "address article aside blockquote body details dd div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6 header hr li " +
    "main nav ol p pre section table tbody td tfoot th thead tr ul"
  ).split(" "),
);

/** XHTML from books closes elements that HTML leaves open: without this, an empty title takes in the whole page. */
export const parse = (html: string): HtmlNode[] =>
  load(html, { xml: { xmlMode: false, recognizeSelfClosing: true } }).root()[0]?.children ?? [];

/** By what they say, and counted from 1: headings that only a table of contents shows to be such. */
export type HeadingDepths = ReadonlyMap<string, number>;

/** The text that a reader sees, as Markdown: headings, and paragraphs with an empty line between them. */
export function epubHtmlToText(xhtml: string, listed: HeadingDepths = new Map()): string {
  const paragraphs: string[] = [];
  let lines: string[] = [];
  let line = "";
  let reading = "";
  let isReading = false;
  let linkStart = 0;
  let pageStart = 0;
  const rows = createTableRows(paragraphs);
  const endLine = () => {
    const text = asOneLine(line);
    if (text) lines.push(text);
    line = "";
  };
  const endParagraph = (headingDepth?: number) => {
    endLine();
    const whole = lines.join(" ");
    const depth = listed.get(whole) ?? headingDepth;
    if (whole !== "") paragraphs.push(depth ? headingOf(whole, depth) : asProse(lines));
    lines = [];
  };

  for (const { node, isEnd } of nodesOf(parse(withoutInstructions(xhtml)), (name) => !SKIPPED.has(name))) {
    if (node.type === "text") {
      if (isReading) reading += node.data;
      else line += node.data;
    } else if (!("attribs" in node)) continue;
    else if (PARAGRAPHS.has(node.name)) {
      endParagraph(isEnd ? depthOfHeading(node.name) : undefined);
      if (node.name === "hr" && isEnd) paragraphs.push(SCENE_BREAK);
      rows.visit(node.name, isEnd);
    } else if (node.name === "br" && !isEnd) endLine();
    else if (node.name === "img" && !isEnd && line.trim() && IS_CHARACTER.test(node.attribs.alt ?? "")) {
      line += node.attribs.alt;
    } else if (countsPages(node)) {
      if (!isEnd) pageStart = line.length;
      else if (PAGE_NUMBER.test(line.slice(pageStart))) line = line.slice(0, pageStart);
    } else if (node.name === "a" && !isEnd) linkStart = line.length;
    else if (node.name === "a") line = line.slice(0, linkStart) + linkText(line.slice(linkStart), node);
    else if (node.name === "rt") isReading = !isEnd;
    else if (node.name === "ruby" && isEnd) {
      // Behind the whole word, which could not be found with signs between its characters.
      if (reading.trim()) line += `（${reading.trim()}）`;
      reading = "";
    }
  }
  endParagraph();
  return paragraphs.filter(isBetweenText).join("\n\n");
}

/** The pages of the printed book are counted in the middle of sentences: "[Pg 12]". */
const PAGE_NUMBER = /^\s*[[{(]?(?:p|pg|page)?\.?\s*(?:\d{1,4}|[ivxlc]{1,8})[\]})]?\s*$/i;
const countsPages = ({ attribs }: HtmlElement): boolean =>
  /pagebreak|page-?num/i.test(`${attribs["epub:type"]} ${attribs.role} ${attribs.class}`);

/** Books have pictures of characters that are missing in their fonts. */
const IS_CHARACTER = /^\p{Script=Han}$/u;
const BACK_TO_TEXT = /^\s*[↩↑]\uFE0E?\s*$/;

/** The number of a note would otherwise be part of the word or number before it. */
function linkText(text: string, { attribs, parent, children }: HtmlElement): string {
  if (BACK_TO_TEXT.test(text)) return "";
  const isRaised = [parent, children[0]].some((node) => node && "name" in node && node.name === "sup");
  const isNote = isRaised || /noteref|footnote/.test(`${attribs["epub:type"]} ${attribs.role} ${attribs.class}`);
  return isNote && /^\s*\d{1,4}\s*$/.test(text) ? `[${text.trim()}]` : text;
}

const SCENE_BREAK = "---";

/** A rule below a heading or at the end of a page is an ornament. */
const isBetweenText = (paragraph: string, at: number, all: readonly string[]): boolean =>
  paragraph !== SCENE_BREAK || (at > 0 && at < all.length - 1 && !/^(#{1,6} |---$)/.test(all[at - 1] ?? ""));

export const headingOf = (text: string, depth: number): string => `${"#".repeat(Math.min(depth, 6))} ${text}`;

/** Shows where a word may be divided, and is otherwise not seen. */
const INVISIBLE = /[\u00AD\u200B\u2060\uFEFF]/g;

export const asOneLine = (text: string): string => text.replace(INVISIBLE, "").replace(/\s+/g, " ").trim();

const depthOfHeading = (elementName: string): number | undefined =>
  Number(/^h([1-6])$/.exec(elementName)?.[1]) || undefined;

/** What the author wrote with a "#" is no heading. */
const asProse = (lines: readonly string[]): string =>
  lines.map((line) => line.replace(/^(?=#{1,6} )/, "\\")).join("\n");

/** The attributes of all elements of a name, whatever its prefix, in the order of the document. */
export function attributesOf(xml: string, elementName: string): Record<string, string>[] {
  const found: Record<string, string>[] = [];
  for (const { node, isEnd } of nodesOf(parse(xml)))
    if (!isEnd && "attribs" in node && node.name.replace(/^.*:/, "") === elementName) found.push(node.attribs);
  return found;
}

export interface Visit {
  node: HtmlNode;
  /** An element is visited again behind all that it holds. */
  isEnd: boolean;
}

/** In the order of the document. A page can nest its elements deeper than calls can go, so the path is kept here. */
export function* nodesOf(roots: readonly HtmlNode[], isWanted: (elementName: string) => boolean = () => true) {
  const open: Visit[] = [];
  const put = (nodes: readonly HtmlNode[]) => {
    for (let at = nodes.length - 1; at >= 0; at--) open.push({ node: nodes[at] as HtmlNode, isEnd: false });
  };
  put(roots);
  for (let visit = open.pop(); visit; visit = open.pop()) {
    const { node, isEnd } = visit;
    if ("attribs" in node && !isEnd) {
      if (!isWanted(node.name)) continue;
      open.push({ node, isEnd: true });
      yield visit;
      put(node.children);
    } else yield visit;
  }
}

/** Without `<?…?>`: the parser ends them at the first ">". */
function withoutInstructions(xhtml: string): string {
  let text = "";
  let from = 0;
  for (let span = between(xhtml, 0, "<?", "?>"); span; span = between(xhtml, from, "<?", "?>")) {
    text += xhtml.slice(from, span.start);
    from = span.end;
  }
  return text + xhtml.slice(from);
}
