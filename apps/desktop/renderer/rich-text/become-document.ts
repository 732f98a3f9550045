import { Fragment, type Node } from "@tiptap/pm/model";
import { type EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { changedLineByLine } from "../text-diff/changed-lines";

/** Makes `next` of the editor's document. Only what differs is replaced: the author's place and their steps of undo stay. */
export function becomeDocument(state: EditorState, next: Node): Transaction {
  const { doc, tr } = state;
  const starts = startsOf(doc);
  const nextStarts = startsOf(next);
  // From the end on, so that the places before stay where they are.
  for (const { from, to, otherFrom, otherTo } of changedLineByLine(contentsOf(doc), contentsOf(next)).reverse()) {
    const former = Fragment.from(doc.children.slice(from, to));
    const latter = Fragment.from(next.children.slice(otherFrom, otherTo));
    const start = former.findDiffStart(latter);
    const end = former.findDiffEnd(latter);
    if (start === null || !end) continue;
    // Where something is repeated, both ends can claim the same letters.
    const overlap = Math.max(0, start - Math.min(end.a, end.b));
    const [at, nextAt] = [starts[from] ?? 0, nextStarts[otherFrom] ?? 0];
    tr.replace(at + start, at + end.a + overlap, next.slice(nextAt + start, nextAt + end.b + overlap));
  }
  // Some pieces cannot be exchanged where they stand, such as items of two kinds of list.
  return keepCaret(state, tr.doc.eq(next) ? tr : state.tr.replaceWith(0, doc.content.size, next.content));
}

/** What comes right behind the caret does not push it on: the author goes on with their own sentence. */
function keepCaret({ selection }: EditorState, tr: Transaction): Transaction {
  if (!(selection instanceof TextSelection) || !tr.docChanged) return tr;
  const place = (position: number) => tr.doc.resolve(tr.mapping.map(position, -1));
  return tr.setSelection(TextSelection.between(place(selection.anchor), place(selection.head)));
}

const contentsOf = ({ children }: Node): string[] => children.map((block) => JSON.stringify(block));

/** Where each block begins, and where the last one ends. */
function startsOf({ children }: Node): number[] {
  const starts = [0];
  for (const { nodeSize } of children) starts.push((starts.at(-1) ?? 0) + nodeSize);
  return starts;
}
