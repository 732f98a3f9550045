import { createTextEditor } from "./text-editor";

const hosted = {
  current: { content: "雨。\n\n".repeat(300), format: "markdown", placeholder: "", spellCheck: false } as const,
};
const idleMoment = () => new Promise((resolve) => requestIdleCallback(resolve));

let isPractised = false;

/**
 * The first key in the window meets code that the browser has never run, and would take twice as long as the others. So some
 * are typed beforehand, while the author does nothing, into a text that is not on the page. That text opens slowly in place of
 * the author's, too.
 */
export async function practiseTyping(): Promise<void> {
  if (isPractised) return;
  isPractised = true;
  await idleMoment();
  const text = createTextEditor(hosted);
  await idleMoment();
  text.show(document.createElement("div"), hosted);
  const { dom } = text.editor.view;
  for (let key = 0; key < 20; key++) {
    await idleMoment();
    dom.dispatchEvent(new KeyboardEvent("keydown", { key: "a" }));
    dom.firstElementChild?.append("灯");
  }
  await idleMoment();
  text.destroy();
}
