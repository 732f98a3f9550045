import { boundedArchive } from "./bounded-archive";
import { outlineStyleId } from "./known-word-markup";
import { nodesOf, parse } from "./xhtml-text";

interface ParagraphStyle {
  name: string;
  basedOn?: string;
  /** From 1. */
  depth?: number;
}

const DEEPEST_HEADING = 6;
/** The name of the book has a place in the outline too. */
const BOOK_TITLE = /^(?:sub)?title$/i;

/** Of a Word file without compression: how the converter knows its headings. */
export function headingStyleMap(docx: Uint8Array): string[] {
  const styles = boundedArchive(docx, docx.length).readText("word/styles.xml") ?? "";
  const named = headingStylesOf(styles).map(
    ({ name, depth }) => `p[style-name='${name.replace(/[\\']/g, "\\$&")}'] => h${depth}:fresh`,
  );
  const outline = Array.from({ length: DEEPEST_HEADING }, (_, at) => `p.${outlineStyleId(at + 1)} => h${at + 1}:fresh`);
  return [...outline, ...named];
}

/** Authors have styles of their own for headings: they stand on another one, or have a place in the outline. */
export function headingStylesOf(xml: string): { name: string; depth: number }[] {
  const styles = readStyles(xml);
  const depthOf = (id: string | undefined, seen: ReadonlySet<string> = new Set()): number | undefined => {
    const style = id === undefined || seen.has(id) ? undefined : styles.get(id);
    return style && id !== undefined ? (style.depth ?? depthOf(style.basedOn, new Set([...seen, id]))) : undefined;
  };
  return [...styles].flatMap(([id, { name }]) => {
    const depth = depthOf(id) ?? 0;
    return depth >= 1 && depth <= DEEPEST_HEADING && !BOOK_TITLE.test(name) ? [{ name, depth }] : [];
  });
}

function readStyles(xml: string): Map<string, ParagraphStyle> {
  const styles = new Map<string, ParagraphStyle>();
  let style: ParagraphStyle | undefined;
  for (const { node, isEnd } of nodesOf(parse(xml))) {
    if (isEnd || !("attribs" in node)) continue;
    const value = node.attribs["w:val"] ?? "";
    if (node.name === "w:style") {
      style = { name: "" };
      if (node.attribs["w:type"] === "paragraph") styles.set(node.attribs["w:styleid"] ?? "", style);
    } else if (!style) continue;
    else if (node.name === "w:name") {
      style.name = value;
      style.depth ??= Number(/^heading ([1-6])$/i.exec(value)?.[1]) || undefined;
    } else if (node.name === "w:basedon") style.basedOn = value;
    else if (node.name === "w:outlinelvl") style.depth = Number(value) + 1;
  }
  return styles;
}
