import { type Editor, getHTMLFromFragment } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { registerEditorContentFlush } from "../store/file-tabs/editor-flush";
import { convertAhead, documentToMarkdown } from "./document-markdown";
import type { RichTextEditorProps } from "./rich-text-editor-props";

/** A whole text is written out at most this often while the author types. */
const PAUSE_MS = 200;

/**
 * Hands the text over when the typing pauses, when the author leaves it, and before anything is saved. The returned function
 * hands over what is left and ends it.
 */
export function deliverTypedText(
  editor: Editor,
  host: { current: Pick<RichTextEditorProps, "onChange" | "format"> },
): () => void {
  const given = editor.state.doc;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const deliver = () => {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    const { onChange, format } = host.current;
    const write = (document: Node) =>
      format === "markdown" ? documentToMarkdown(document) : getHTMLFromFragment(document.content, editor.schema);
    onChange?.(write(editor.state.doc), () => write(given));
  };
  editor.on("update", () => {
    if (!host.current.onChange) return;
    clearTimeout(timer);
    timer = setTimeout(deliver, PAUSE_MS);
  });
  editor.on("blur", deliver);
  const unregister = registerEditorContentFlush(deliver);
  const stopConverting = host.current.format === "markdown" && editor.isEditable ? convertAhead(given) : undefined;
  return () => {
    stopConverting?.();
    deliver();
    unregister();
  };
}
