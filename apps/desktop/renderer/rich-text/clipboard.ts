import { errorMessage } from "@tessary/shared-contracts";
import type { EditorView } from "@tiptap/pm/view";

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
