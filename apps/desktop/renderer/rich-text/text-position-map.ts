import type { Node } from "@tiptap/pm/model";

/** The document's text for searching. Character i of `text` stands at `positions[i]` of the document. */
export interface TextPositionMap {
  text: string;
  positions: number[];
}

/** Text blocks that hold text follow each other after one line end; a break inside a block is a line end too. */
export function buildTextPositionMap(document: Node): TextPositionMap {
  const pieces: string[] = [];
  const positions: number[] = [];
  let owesSeparator = false;
  document.descendants((node, position) => {
    if (node.isTextblock && owesSeparator) {
      pieces.push("\n");
      positions.push(position);
      owesSeparator = false;
    }
    // Without it a search would find words across two lines, and replacing them would join the lines.
    const text = node.isText ? (node.text ?? "") : node.type.name === "hardBreak" ? "\n" : "";
    if (text === "") return;
    pieces.push(text);
    for (let at = 0; at < text.length; at++) positions.push(position + at);
    owesSeparator = true;
  });
  return { text: pieces.join(""), positions };
}

/** The document's range of a stretch of the map's text, whose `end` is the first character behind it. */
export function documentRange({ positions }: TextPositionMap, { start, end }: { start: number; end: number }) {
  const from = positions[start] ?? 0;
  return { from, to: end > 0 ? (positions[end - 1] ?? from - 1) + 1 : from };
}
