import { errorMessage } from "@tessary/shared-contracts";
import type { Fragment, Node, Slice } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";
import { stripMarkdownToText } from "../shell/export/plain-manuscript";
import { documentToMarkdown } from "./document-markdown";

/** For programs that take no formatting, such as many a platform's form: scene breaks and numbers stay, as in an export. */
export function copiedText({ content }: Slice): string {
  const { firstChild: block } = content;
  if (!block) return "";
  const line = onlyLineOf(content);
  // Blanks at its edges belong to it, and the number of its list does not.
  if (line) return line.textBetween(0, line.content.size, null, "\n");
  return stripMarkdownToText(documentToMarkdown(block.type.schema.topNodeType.create(null, content)));
}

function onlyLineOf({ childCount, firstChild }: Fragment): Node | undefined {
  if (childCount !== 1 || !firstChild) return undefined;
  return firstChild.isTextblock ? firstChild : onlyLineOf(firstChild.content);
}

/** Asked from a menu, which has the keyboard itself: the text gets it back first. */
export function copyOrCut(view: EditorView, command: "copy" | "cut"): void {
  view.focus();
  document.execCommand(command);
}

export async function paste(view: EditorView): Promise<void> {
  try {
    const [item] = await navigator.clipboard.read();
    const read = async (type: string) => (item?.types.includes(type) ? (await item.getType(type)).text() : undefined);
    const html = await read("text/html");
    const text = html ?? (await read("text/plain"));
    if (!text || view.isDestroyed) return;
    view.focus();
    if (html) view.pasteHTML(html);
    else view.pasteText(text);
  } catch (error) {
    console.warn("[rich-text] the clipboard was not read:", errorMessage(error));
  }
}
