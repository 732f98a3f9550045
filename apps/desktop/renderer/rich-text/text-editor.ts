import { createDocument, Editor } from "@tiptap/core";
import { Placeholder } from "@tiptap/extensions";
import { closeHistory } from "@tiptap/pm/history";
import type { Schema } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import { editorHtml } from "../markdown/editor-markdown";
import { becomeDocument } from "./become-document";
import { selectedText } from "./chosen-passage";
import { copiedText } from "./clipboard";
import { deliverTypedText } from "./deliver-typed-text";
import { drawnInPieces } from "./drawn-in-pieces";
import { textKit } from "./editor-kit";
import { keptLineEnds } from "./kept-line-ends";
import { rowsToParagraphs } from "./pasted-tables";
import { putCaretBack } from "./put-caret-back";
import { KEEP_WHITE_SPACE, readMarkdown } from "./read-markdown";
import styles from "./rich-text-editor.module.css";
import type { RichTextEditorProps } from "./rich-text-editor-props";
import { selectionInSight } from "./selection-in-sight";
import { beginStepWithSentence } from "./sentence-steps";

/** What the component that shows an editor wants of it. */
export interface EditorHost extends RichTextEditorProps {
  placeholder: string;
  spellCheck: boolean;
}

/** An editor can leave the page and come back with its selection and all steps of undo. */
export interface TextEditor {
  readonly editor: Editor;
  show(page: HTMLElement, host: { current: EditorHost }): void;
  hide(): void;
  /**
   * Shows a text that was not typed here. Undo passes over it, unless it replaces words of the author that are nowhere
   * else, or `canUndo`.
   */
  takeOver(content: string, canUndo: boolean): void;
  destroy(): void;
}

export function createTextEditor(firstHost: { current: EditorHost }): TextEditor {
  let host = firstHost;
  const { content, format, editable = true, selection } = host.current;
  const editor = new Editor({
    element: null,
    editable,
    injectCSS: false,
    // Nobody hears what it tells, and for thousands of paragraphs that are set in bold at once it takes a second.
    enableCoreExtensions: { delete: false },
    extensions: [
      ...textKit,
      keptLineEnds,
      selectionInSight(styles.selected ?? ""),
      drawnInPieces,
      Placeholder.configure({ placeholder: () => host.current.placeholder }),
    ],
    editorProps: {
      attributes: () => elementAttributes(host.current),
      handleKeyDown(view, event) {
        if (undoOrRedo(editor, event)) return true;
        if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) beginStepWithSentence(view, event.key);
        return false;
      },
      // Otherwise undo would take what was typed just before along with what was pasted.
      handlePaste: (view) => view.dispatch(closeHistory(view.state.tr)),
      clipboardTextSerializer: copiedText,
      transformPastedHTML: rowsToParagraphs,
      handleDOMEvents: { focus: putCaretBack, compositionstart: (view) => beginStepWithSentence(view) },
    },
  });
  const { state, schema } = editor;
  editor.view.dispatch(state.tr.replaceWith(0, state.doc.content.size, readText({ content, format }, schema).content));
  if (selection) {
    const { doc, tr } = editor.state;
    const place = (position: number) => doc.resolve(Math.min(position, doc.content.size));
    editor.view.dispatch(tr.setSelection(TextSelection.between(place(selection.anchor), place(selection.head))));
  }
  editor.on("selectionUpdate", () => host.current.onSelectionChange?.(selectedText(editor.state)));
  const typed = deliverTypedText(editor, () => host.current);

  return {
    editor,
    show(page, shownBy) {
      host = shownBy;
      // Out of the page, so that nothing is laid out before the text is in its pieces.
      editor.mount(document.createElement("div"));
      page.append(editor.view.dom);
      // React notes where the caret is before it changes anything in the window, and walks through the whole text for it.
      // The editor looks after its caret itself.
      Object.defineProperty(editor.view.dom, "contentEditable", { value: "inherit", writable: true });
    },
    hide() {
      typed.deliver();
      editor.unmount();
    },
    takeOver(content, canUndo) {
      const transaction = becomeDocument(editor.state, readText({ content, format }, schema));
      if (transaction.docChanged) {
        const isStep = canUndo || typed.isHolding();
        editor.view.dispatch(isStep ? closeHistory(transaction) : transaction.setMeta("addToHistory", false));
      }
      typed.follow();
    },
    destroy() {
      typed.stop();
      editor.destroy();
    },
  };
}

type Text = Pick<RichTextEditorProps, "content" | "format">;

const readText = ({ content = "", format }: Text, schema: Schema) =>
  format === "markdown" ? readMarkdown(content, schema) : createDocument(content, schema, KEEP_WHITE_SPACE);

export const asHtml = ({ content = "", format }: Text) => (format === "markdown" ? editorHtml(content) : content);

function elementAttributes({ label, editable = true, spellCheck }: EditorHost) {
  return {
    class: styles.text ?? "",
    spellcheck: String(spellCheck),
    "aria-multiline": "true",
    ...(label && { "aria-label": label }),
    ...(editable ? { "data-text-editor": "" } : { "aria-readonly": "true" }),
  };
}

/** The window's menu sends these keys with all modifiers at once. */
function undoOrRedo(editor: Editor, event: KeyboardEvent): boolean {
  const key = event.key.toLowerCase();
  if (!(event.ctrlKey || event.metaKey) || event.altKey || (key !== "z" && key !== "y")) return false;
  if (key === "y" || event.shiftKey) editor.commands.redo();
  else editor.commands.undo();
  return true;
}
