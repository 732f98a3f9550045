import type { EditorView } from "@tiptap/pm/view";
import type { FindAdapter } from "./find-replace-bar";
import { showRange } from "./show-range";
import { buildTextPositionMap, documentRange } from "./text-position-map";

export function findInRichText(view: EditorView): FindAdapter {
  const map = () => buildTextPositionMap(view.state.doc);

  return {
    getText: () => map().text,

    highlight(match) {
      const found = map();
      if (found.text) showRange(view, documentRange(found, match));
    },

    replaceOne(match, replacement) {
      this.replaceAll([match], replacement);
    },

    // From the last to the first, so that the positions of those before stay true. One step, so that one undo takes it back.
    replaceAll(matches, replacement) {
      const found = map();
      const { tr } = view.state;
      for (const match of matches.toReversed()) {
        const { from, to } = documentRange(found, match);
        // An empty text would also take the paragraph away that held nothing else.
        if (replacement) tr.insertText(replacement, from, to);
        else tr.delete(from, to);
      }
      if (tr.docChanged) view.dispatch(tr);
    },
  };
}
