/*
 * Turns a reveal request into document positions. The passage is looked up first; when there is
 * none or it is not found, line and column give an empty range, a mere caret place.
 */
import type { Node } from "@tiptap/pm/model";
import { findOccurrence } from "./equal-passages";
import type { RevealRequest } from "./rich-text-editor-props";
import { buildTextPositionMap, documentRange } from "./text-position-map";

/** The place that a request means: its text, or else its line. Undefined in a document without text blocks. */
export function resolveRevealRange(
  document: Node,
  { line, column = 1, text, occurrence }: RevealRequest,
): { from: number; to: number } | undefined {
  if (text) {
    const map = buildTextPositionMap(document);
    const found = findOccurrence(map.text, text, occurrence);
    if (found) return documentRange(map, { start: found.from, end: found.to });
  }
  let blocks = 0;
  let place: number | undefined;
  document.descendants((node, position) => {
    if (!node.isTextblock || (blocks >= line && line > 0)) return;
    blocks++;
    // A block that opens at 10 gives 13 for column 3, if it is that long. A line of 0, or one past
    // the last block, ends at the start of the last block.
    place = position + 1 + (blocks === line ? Math.min(Math.max(0, column - 1), node.content.size) : 0);
  });
  return place === undefined ? undefined : { from: place, to: place };
}
