import { closeHistory } from "@tiptap/pm/history";
import { Fragment, type Node, Slice } from "@tiptap/pm/model";
import { type EditorState, Selection, type Transaction } from "@tiptap/pm/state";

interface Range {
  from: number;
  to: number;
}

/**
 * Replaces many places of the text in one step, however many they are. The ranges ascend and each lies inside one paragraph;
 * the new text takes the emphasis of the old.
 */
export function replaceInDocument(
  { doc, selection, tr }: EditorState,
  ranges: readonly Range[],
  text: string,
): Transaction {
  const blocks: Node[] = [];
  let next = 0;
  let changed: { from: number; to: number; first: number; last: number } | undefined;
  doc.forEach((block, start, index) => {
    const first = next;
    while ((ranges[next]?.from ?? Number.POSITIVE_INFINITY) < start + block.nodeSize) next++;
    blocks.push(block);
    if (next === first) return;
    blocks[index] = withText(block, ranges.slice(first, next), start, text);
    changed = { from: changed?.from ?? start, to: start + block.nodeSize, first: changed?.first ?? index, last: index };
  });
  if (!changed) return tr;
  const { from, to, first, last } = changed;
  tr.replace(from, to, new Slice(Fragment.from(blocks.slice(first, last + 1)), 0, 0));
  const grown = ranges.reduce(
    (sum, range) => (range.to <= selection.head ? sum + text.length - (range.to - range.from) : sum),
    0,
  );
  // Typing right before it is a step of its own.
  return closeHistory(tr).setSelection(
    Selection.near(tr.doc.resolve(Math.min(selection.head + grown, tr.doc.content.size))),
  );
}

/** Last to first, so that the places before stay true. `start` is where the block opens in the document. */
function withText(block: Node, ranges: readonly Range[], start: number, text: string): Node {
  return ranges.reduceRight((changed, range) => {
    const [from, to] = [range.from - start - 1, range.to - start - 1];
    const marks = changed.resolve(from).marksAcross(changed.resolve(to)) ?? [];
    const inserted = text ? Fragment.from(block.type.schema.text(text, marks)) : Fragment.empty;
    return changed.replace(from, to, new Slice(inserted, 0, 0));
  }, block);
}
