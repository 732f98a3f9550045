import { Extension } from "@tiptap/core";
import { DOMParser, type ParseOptions } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { KEEP_WHITE_SPACE } from "./read-markdown";

/**
 * The editor reads a paragraph back from the page at each key, and would make hard breaks of the line ends in it. The file
 * would then differ in lines that nobody has touched.
 */
export const keptLineEnds = Extension.create({
  name: "keptLineEnds",
  addProseMirrorPlugins() {
    const { schema } = this.editor;
    const domParser = new LineKeepingParser(schema, DOMParser.fromSchema(schema).rules);
    return [new Plugin({ props: { domParser, transformPastedHTML: breaksToParagraphs } })];
  },
});

const SEVERAL_BREAKS = /<br\b.*<br\b/is;

/** Sites that publish novels part paragraphs by line breaks. What comes from an editor of this window is as it should be. */
export function breaksToParagraphs(html: string): string {
  if (html.includes("data-pm-slice") || !SEVERAL_BREAKS.test(html)) return html;
  const { body } = new window.DOMParser().parseFromString(html, "text/html");
  for (const parent of new Set(Array.from(body.querySelectorAll("br"), (lineBreak) => lineBreak.parentElement))) {
    const paragraphs = parent ? partAtBreaks([...parent.childNodes]) : [];
    if (paragraphs.length < 2) continue;
    const elements = paragraphs.map((nodes) => {
      const paragraph = document.createElement("p");
      paragraph.append(...nodes);
      return paragraph;
    });
    // A paragraph can hold no others.
    if (parent?.nodeName === "P") parent.replaceWith(...elements);
    else parent?.replaceChildren(...elements);
  }
  return body.innerHTML;
}

/** Two breaks in a row or more, and the blanks between them, stand between two paragraphs. */
function partAtBreaks(nodes: readonly ChildNode[]): ChildNode[][] {
  const paragraphs: ChildNode[][] = [[]];
  let gap: ChildNode[] = [];
  for (const node of nodes) {
    const isBreak = node.nodeName === "BR";
    if (isBreak || (gap.length > 0 && /^[ \t\r\n\u00A0]*$/.test(node.textContent ?? ""))) {
      gap.push(node);
      continue;
    }
    const isEnd = gap.filter(({ nodeName }) => nodeName === "BR").length > 1;
    if (isEnd) paragraphs.push([node]);
    else paragraphs.at(-1)?.push(...gap, node);
    gap = [];
  }
  return paragraphs.filter((paragraph) => paragraph.length > 0);
}

class LineKeepingParser extends DOMParser {
  override parse(page: Node, options?: ParseOptions) {
    return super.parse(page, { ...options, ...KEEP_WHITE_SPACE });
  }

  /** For pasted text. What comes from elsewhere has line ends that mean nothing, and says so. */
  override parseSlice(pasted: Node, options?: ParseOptions) {
    return super.parseSlice(pasted, options?.preserveWhitespace ? { ...options, ...KEEP_WHITE_SPACE } : options);
  }
}
