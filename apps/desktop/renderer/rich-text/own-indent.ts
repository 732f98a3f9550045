import { Extension } from "@tiptap/core";
import { DOMSerializer, type Node } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";

const OWN_INDENT = /^[ \t\u3000]/;

/**
 * Marks the paragraphs that begin with blanks of their own, so that the page does not indent them once more. Each looks
 * after itself: decorations of thousands of paragraphs would be made anew at every key.
 */
export const ownIndent = (className: string) =>
  Extension.create({
    name: "ownIndent",
    addProseMirrorPlugins: () => [
      new Plugin({ props: { nodeViews: { paragraph: (node) => paragraphView(node, className) } } }),
    ],
  });

function paragraphView(paragraph: Node, className: string) {
  const { dom, contentDOM } = DOMSerializer.renderSpec(document, paragraph.type.spec.toDOM?.(paragraph) ?? ["p", 0]);
  const update = ({ type, firstChild }: Node) => {
    if (type !== paragraph.type) return false;
    if (dom instanceof HTMLElement) dom.classList.toggle(className, OWN_INDENT.test(firstChild?.text ?? ""));
    return true;
  };
  update(paragraph);
  return { dom, contentDOM, update };
}
