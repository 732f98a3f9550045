import { asOneLine, type HeadingDepths, nodesOf, parse } from "./xhtml-text";

/** Of EPUB 3, and of the books before it. */
const LEVELS: ReadonlySet<string> = new Set(["ol", "navpoint"]);
const ENTRIES: ReadonlySet<string> = new Set(["a", "span", "text"]);

/** What the entries of a table of contents say, and how deep each lies. */
export function readContents(xhtml: string): HeadingDepths {
  const depths = new Map<string, number>();
  let depth = 0;
  let entry: { node: unknown; text: string } | undefined;
  let isOtherList = false;
  for (const { node, isEnd } of nodesOf(parse(xhtml))) {
    if (node.type === "text") {
      if (entry) entry.text += node.data;
    } else if ("attribs" in node) {
      // A book also lists its pages and its parts, such as the cover.
      if (node.name === "nav") isOtherList = !isEnd && node.attribs["epub:type"] !== "toc";
      if (isOtherList) continue;
      if (LEVELS.has(node.name)) depth += isEnd ? -1 : 1;
      if (ENTRIES.has(node.name) && !isEnd && depth > 0) entry ??= { node, text: "" };
      if (entry?.node === node && isEnd) {
        const text = asOneLine(entry.text);
        if (text && !depths.has(text)) depths.set(text, depth);
        entry = undefined;
      }
    }
  }
  return depths;
}
