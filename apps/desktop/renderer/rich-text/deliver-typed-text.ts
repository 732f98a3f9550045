import type { Editor } from "@tiptap/core";
import { htmlToMarkdown } from "../markdown/editor-markdown";
import { registerEditorContentFlush } from "../store/file-tabs/editor-flush";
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
  let timer: ReturnType<typeof setTimeout> | undefined;
  const deliver = () => {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = undefined;
    const html = editor.getHTML();
    host.current.onChange?.(host.current.format === "markdown" ? htmlToMarkdown(html) : html);
  };
  editor.on("update", () => {
    if (!host.current.onChange) return;
    clearTimeout(timer);
    timer = setTimeout(deliver, PAUSE_MS);
  });
  editor.on("blur", deliver);
  const unregister = registerEditorContentFlush(deliver);
  return () => {
    deliver();
    unregister();
  };
}
