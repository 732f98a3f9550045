import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";

const OWN_INDENT = /^[ \t\u3000]/;

/** Marks the paragraphs that begin with blanks of their own, so that the page does not indent them once more. */
export const ownIndent = (className: string) =>
  Extension.create({
    name: "ownIndent",
    addProseMirrorPlugins: () => [
      new Plugin({
        state: {
          init: (_config, { doc }) => indented(doc, className),
          apply: (transaction, marked, _old, { doc }) => (transaction.docChanged ? indented(doc, className) : marked),
        },
        props: {
          decorations(state) {
            return this.getState(state);
          },
        },
      }),
    ],
  });

function indented(document: Node, className: string): DecorationSet {
  const marks: Decoration[] = [];
  document.forEach((block, position) => {
    if (block.type.name !== "paragraph" || !OWN_INDENT.test(block.firstChild?.text ?? "")) return;
    marks.push(Decoration.node(position, position + block.nodeSize, { class: className }));
  });
  return marks.length === 0 ? DecorationSet.empty : DecorationSet.create(document, marks);
}
