import { useAppStore } from "../../store/use-app-store";

/** The text editors carry this attribute on the element that takes their keys. */
const EDITORS = "[data-text-editor]";
const TEXT_FIELDS = 'textarea, input:not([type]), input[type="text"], input[type="search"]';

export const isEditing = (element: Element | null): element is HTMLElement =>
  element instanceof HTMLElement && (element.matches(TEXT_FIELDS) || element.isContentEditable);

/**
 * Undoes or redoes where the author was writing, or else in the first open editor, or else the last change of the
 * story's fields.
 */
export function dispatchEditCommand(command: "undo" | "redo", focused: Element | null = document.activeElement): void {
  const target = isEditing(focused) && focused.isConnected ? focused : document.querySelector<HTMLElement>(EDITORS);
  if (!target) {
    const { undoField, redoField } = useAppStore.getState();
    if (command === "undo") undoField();
    else redoField();
    return;
  }
  target.focus();
  const keys = { key: "z", code: "KeyZ", ctrlKey: true, metaKey: true, shiftKey: command === "redo" };
  const isUnanswered = target.dispatchEvent(new KeyboardEvent("keydown", { ...keys, bubbles: true, cancelable: true }));
  // A plain field does not answer to a key that nobody pressed.
  if (isUnanswered && target.matches(TEXT_FIELDS) && !target.matches(EDITORS)) document.execCommand(command);
}
