import { type Editor, getHTMLFromFragment } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { createLatestFlush } from "../store/use-latest-flush";
import { convertAhead, documentToMarkdown } from "./document-markdown";
import type { RichTextEditorProps } from "./rich-text-editor-props";

/** A whole text is written out at most this often while the author types. */
const PAUSE_MS = 200;

export interface TypedText {
  /** Hands over at once what was typed since the last time. */
  deliver(): void;
  /** Whether there is something to hand over. */
  isHolding(): boolean;
  /** The document has come from somebody else: what was typed before has been replaced, and it counts as unedited. */
  follow(): void;
  stop(): void;
}

/** Hands the text over when the typing pauses, when the author leaves it, and before anything is saved. */
export function deliverTypedText(
  editor: Editor,
  host: () => Pick<RichTextEditorProps, "onChange" | "format">,
): TypedText {
  let given: Node;
  let stopConverting: (() => void) | undefined;

  const typed = createLatestFlush<true>(() => {
    const { onChange, format } = host();
    const write = (document: Node) =>
      format === "markdown" ? documentToMarkdown(document) : getHTMLFromFragment(document.content, editor.schema);
    const unedited = given;
    onChange?.(write(editor.state.doc), () => write(unedited));
  }, PAUSE_MS);

  function follow() {
    typed.drop();
    given = editor.state.doc;
    stopConverting?.();
    stopConverting = host().format === "markdown" && editor.options.editable ? convertAhead(given) : undefined;
  }
  follow();
  editor.on("update", () => {
    if (host().onChange) typed.hold(true);
  });
  editor.on("blur", typed.flush);
  return {
    deliver: typed.flush,
    isHolding: typed.isHolding,
    follow,
    stop() {
      stopConverting?.();
      typed.flush();
    },
  };
}
