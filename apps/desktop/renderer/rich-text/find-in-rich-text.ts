/*
 * Lets the find bar work on a rich text: its matches are offsets in the mapped text and become
 * document ranges here. The map is built anew at each call, so matches must come from the document
 * as it stands.
 */
import type { EditorView } from "@tiptap/pm/view";
import type { FindAdapter } from "./find-replace-bar";
import { replaceInDocument } from "./replace-in-document";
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

    // Needs to be called on the adapter, because of `this`.
    replaceOne(match, replacement) {
      this.replaceAll([match], replacement);
    },

    replaceAll(matches, replacement) {
      const found = map();
      const ranges = matches.map((match) => documentRange(found, match));
      const change = replaceInDocument(view.state, ranges, replacement);
      if (change.docChanged) view.dispatch(change);
    },
  };
}
