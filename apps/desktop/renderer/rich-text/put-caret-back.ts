/**
 * Whoever gives the keyboard back, such as a dialog that closes, knows of no caret. The browser puts it before the first
 * line, and the editor moves it only some time later: the next key could be quicker.
 */
export function putCaretBack(view: { hasFocus: boolean | (() => boolean); focus(): void }): void {
  queueMicrotask(() => {
    const hasFocus = typeof view.hasFocus === "function" ? view.hasFocus() : view.hasFocus;
    if (hasFocus) view.focus();
  });
}
