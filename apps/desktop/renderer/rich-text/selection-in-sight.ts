/*
 * Keeps one flag in the plugin's state and, while it is true, draws a decoration over a selection
 * that is not empty. `paintSelection` sets the flag through the transaction's meta, and the text
 * clears it when it gets the focus.
 */
import { Extension } from "@tiptap/core";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";

const key = new PluginKey<boolean>("selectionInSight");

/** The browser paints a selection only where the keyboard is. This one shows it while the author is in the find bar. */
export const selectionInSight = (className: string) =>
  Extension.create({
    name: "selectionInSight",
    addProseMirrorPlugins: () => [
      new Plugin<boolean>({
        key,
        state: {
          init: () => false,
          // An explicit false counts too, as `??` passes over undefined only. Without meta, moving
          // the selection keeps the paint and changing the text drops it.
          apply: (transaction, isPainted) => transaction.getMeta(key) ?? (isPainted && !transaction.docChanged),
        },
        props: {
          decorations(state) {
            const { from, to } = state.selection;
            if (!this.getState(state) || from === to) return null;
            return DecorationSet.create(state.doc, [Decoration.inline(from, to, { class: className })]);
          },
          handleDOMEvents: {
            focus(view) {
              paintSelection(view, false);
            },
          },
        },
      }),
    ],
  });

export function paintSelection(view: EditorView, isPainted: boolean): void {
  if (key.getState(view.state) !== isPainted) view.dispatch(view.state.tr.setMeta(key, isPainted));
}
