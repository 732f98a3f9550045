import { between } from "@tessary/shared-contracts";
import { load } from "cheerio/slim";

type HtmlNode = ReturnType<ReturnType<typeof load>["root"]>[0]["children"][number];

const SKIPPED = new Set(["script", "style", "head", "title", "svg", "noscript", "template"]);
const PARAGRAPHS = new Set(
  (
    "address article aside blockquote body details dd div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6 header hr li " +
    "main nav ol p pre section table tbody td tfoot th thead tr ul"
  ).split(" "),
);

/** XHTML from books closes elements that HTML leaves open: without this, an empty title takes in the whole page. */
const parse = (html: string): HtmlNode[] =>
  load(html, { xml: { xmlMode: false, recognizeSelfClosing: true } }).root()[0]?.children ?? [];

/** The text that a reader sees: paragraphs with an empty line between them. */
export function epubHtmlToText(xhtml: string): string {
  const paragraphs: string[] = [];
  let lines: string[] = [];
  let line = "";
  const endLine = () => {
    const text = line.replace(/\s+/g, " ").trim();
    if (text) lines.push(text);
    line = "";
  };
  const endParagraph = () => {
    endLine();
    if (lines.length > 0) paragraphs.push(lines.join("\n"));
    lines = [];
  };

  for (const { node, isEnd } of nodesOf(parse(withoutInstructions(xhtml)), (name) => !SKIPPED.has(name))) {
    if (node.type === "text") line += node.data;
    else if (!("attribs" in node)) continue;
    else if (PARAGRAPHS.has(node.name)) endParagraph();
    else if (node.name === "br" && !isEnd) endLine();
  }
  endParagraph();
  return paragraphs.join("\n\n");
}

/** The attributes of all elements of a name, in the order of the document. */
export function attributesOf(xml: string, elementName: string): Record<string, string>[] {
  const found: Record<string, string>[] = [];
  for (const { node, isEnd } of nodesOf(parse(xml)))
    if (!isEnd && "attribs" in node && node.name === elementName) found.push(node.attribs);
  return found;
}

interface Visit {
  node: HtmlNode;
  /** An element is visited again behind all that it holds. */
  isEnd: boolean;
}

/** In the order of the document. A page can nest its elements deeper than calls can go, so the path is kept here. */
function* nodesOf(roots: readonly HtmlNode[], isWanted: (elementName: string) => boolean = () => true) {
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
