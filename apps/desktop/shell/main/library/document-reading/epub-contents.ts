import { asOneLine, nodesOf, parse } from "./xhtml-text";

/** Of EPUB 3, and of the books before it. */
const LEVELS: ReadonlySet<string> = new Set(["ol", "navpoint"]);
const ENTRIES: ReadonlySet<string> = new Set(["a", "span", "text"]);

export interface ContentsEntry {
  text: string;
  /** Counted from 1. */
  depth: number;
  /** Of the place in the book, from the table's folder on; empty for a heading without one. */
  address: string;
}

/** The entries of a table of contents, in its order. */
export function readContents(xhtml: string): ContentsEntry[] {
  const entries: ContentsEntry[] = [];
  let depth = 0;
  let open: { node: unknown; text: string; address: string } | undefined;
  let isOtherList = false;
  for (const { node, isEnd } of nodesOf(parse(xhtml))) {
    if (node.type === "text") {
      if (open) open.text += node.data;
    } else if ("attribs" in node) {
      // A book also lists its pages and its parts, such as the cover.
      if (node.name === "nav") isOtherList = !isEnd && node.attribs["epub:type"] !== "toc";
      if (isOtherList) continue;
      if (LEVELS.has(node.name)) depth += isEnd ? -1 : 1;
      if (ENTRIES.has(node.name) && !isEnd && depth > 0) open ??= { node, text: "", address: node.attribs.href ?? "" };
      // Of the older kind, which names the place behind the text.
      const last = entries.at(-1);
      if (node.name === "content" && !isEnd && last) last.address ||= node.attribs.src ?? "";
      if (open?.node === node && isEnd) {
        const text = asOneLine(open.text);
        if (text) entries.push({ text, depth, address: open.address });
        open = undefined;
      }
    }
  }
  return entries;
}
