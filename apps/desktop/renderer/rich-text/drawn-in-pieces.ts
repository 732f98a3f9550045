import { Extension, isMacOS } from "@tiptap/core";
import type { Node, ResolvedPos } from "@tiptap/pm/model";
import { AllSelection, type EditorState, Plugin, type PluginView } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { createPieces, type Pieces } from "./pieces-of-text";

/** Shorter texts stay in one piece. */
const LONG_TEXT = 20_000;

/**
 * At each key the browser goes through all that stands in an editor: it lays out every paragraph beside the changed one, and
 * reads the whole text for the input method. A long text is therefore shown in pieces, and those out of sight are passed over.
 */
export const drawnInPieces = Extension.create({
  name: "drawnInPieces",
  addProseMirrorPlugins: () => [
    new Plugin({
      view: drawInPieces,
      props: {
        handleDOMEvents: {
          keydown: (view, event) => {
            if (movesCaret(event)) keepTogether(view);
          },
          mousedown: (view, event) => {
            if (event.shiftKey) keepTogether(view);
          },
        },
      },
    }),
  ],
});

/** The browser itself answers these keys. On a Mac, Control with a letter is one of them. */
const movesCaret = ({ key, ctrlKey }: KeyboardEvent) => /^(Arrow|Home|End|Page)/.test(key) || (ctrlKey && isMacOS());

const piecesOf = new WeakMap<EditorView, Pieces>();

/** For whoever needs to know where something stands on the page before all of the text has been laid out. */
export const layOutWholeText = (view: EditorView): void => piecesOf.get(view)?.layOutAll();

function drawInPieces(view: EditorView): PluginView {
  let pieces: Pieces | undefined;

  function update({ state }: EditorView, former?: EditorState) {
    const { doc, selection } = state;
    if (!pieces) {
      if (doc.content.size < LONG_TEXT) return;
      pieces = createPieces(view.dom, () => view.composing);
      piecesOf.set(view, pieces);
    } else if (former?.doc === doc && former.selection.eq(selection)) return;
    else if (former && former.doc !== doc) pieces.follow(changedBlocks(former.doc, doc));
    // What is all selected by a command lies still until the browser goes on from there.
    if (!(selection instanceof AllSelection)) keepTogether(view);
  }

  update(view);
  return { update, destroy: () => pieces?.destroy() };
}

function keepTogether(view: EditorView) {
  const { doc, selection } = view.state;
  const blockAt = ($place: ResolvedPos) => Math.min($place.index(0), doc.childCount - 1);
  piecesOf.get(view)?.keepTogether([blockAt(selection.$from), blockAt(selection.$to)]);
}

/** The first and the last block that differ, as the later document counts them. */
function changedBlocks({ children: former }: Node, { children }: Node): [number, number] {
  let first = 0;
  while (first < children.length && children[first] === former[first]) first++;
  let last = children.length - 1;
  while (last > first && children[last] === former[last + former.length - children.length]) last--;
  return [first, last];
}
