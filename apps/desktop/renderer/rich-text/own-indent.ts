import { DOMSerializer, type Node } from "@tiptap/pm/model";
import styles from "./rich-text-editor.module.css";

const OWN_INDENT = /^[ \t\u3000]/;

/**
 * Marks the paragraphs that begin with blanks of their own, so that the page does not indent them once more. Each looks
 * after itself: decorations of thousands of paragraphs would be made anew at every key.
 */
export function paragraphView(paragraph: Node) {
  const { dom, contentDOM } = DOMSerializer.renderSpec(document, paragraph.type.spec.toDOM?.(paragraph) ?? ["p", 0]);
  const update = ({ type, firstChild }: Node) => {
    if (type !== paragraph.type) return false;
    const isIndented = OWN_INDENT.test(firstChild?.text ?? "");
    if (dom instanceof HTMLElement && styles.ownIndent) dom.classList.toggle(styles.ownIndent, isIndented);
    return true;
  };
  update(paragraph);
  return { dom, contentDOM, update };
}
