import { Node } from "@tiptap/pm/model";
import { type EditorState, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

/** Where the author was writing when another text took the place of theirs. */
export interface KeptPlace {
  document: unknown;
  anchor: number;
  head: number;
}

export const placeIn = ({ doc, selection: { anchor, head } }: EditorState): KeptPlace => ({
  document: doc.toJSON(),
  anchor,
  head,
});

/** Gives the keyboard to an editor that follows another one, at the same place of the text. */
export function takeUpPlace(view: EditorView, { document: former, anchor, head }: KeptPlace): void {
  // The author has gone elsewhere meanwhile.
  if (document.activeElement !== document.body) return;
  const { doc, schema, tr } = view.state;
  const now = positionIn(Node.fromJSON(schema, former), doc);
  view.dispatch(tr.setSelection(TextSelection.between(doc.resolve(now(anchor)), doc.resolve(now(head)))));
  view.focus();
}

/** What stood within the part that has changed goes to its end. */
function positionIn(former: Node, doc: Node): (position: number) => number {
  const start = former.content.findDiffStart(doc.content);
  const end = former.content.findDiffEnd(doc.content);
  if (start === null || !end) return (position) => position;
  return (position) => {
    if (position <= start) return position;
    return Math.max(start, end.b + Math.max(0, position - end.a));
  };
}
