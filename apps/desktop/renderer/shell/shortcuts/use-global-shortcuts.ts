import { useEffect } from "react";
import { isComposing } from "../keys";
import { detectIsMac } from "./detect-is-mac";

/** By the key in lower case, behind "Shift+" when Shift is held: "s", "Shift+z", "tab". Ctrl or ⌘ is held with all. */
export type Shortcuts = Readonly<Record<string, () => unknown>>;

/** Whoever edits text undoes in that text. */
const EDITOR_OWNED_KEYS = new Set(["z", "Shift+z", "y"]);

/** Whatever else a key would change behind a question, its answer could then be about something else. */
const SAVING_KEYS = new Set(["s", "Shift+s"]);

const isQuestion = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest("[role=alertdialog]") !== null;

export const isEditableTarget = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.matches("textarea, input") || target.isContentEditable);

/** Hears the keys of the whole window as long as the component is shown. The table should stay the same object. */
export function useGlobalShortcuts(shortcuts: Shortcuts): void {
  useEffect(() => {
    const isMac = detectIsMac();
    const hearKey = (event: KeyboardEvent) => {
      const hasModifier = isMac ? event.metaKey : event.ctrlKey;
      if (!hasModifier || event.defaultPrevented || isComposing(event)) return;
      const name = `${event.shiftKey ? "Shift+" : ""}${event.key.toLowerCase()}`;
      if (EDITOR_OWNED_KEYS.has(name) && isEditableTarget(event.target)) return;
      const run = Object.hasOwn(shortcuts, name) && shortcuts[name];
      if (!run) return;
      event.preventDefault();
      if (!isQuestion(event.target) || SAVING_KEYS.has(name)) run();
    };
    window.addEventListener("keydown", hearKey);
    return () => window.removeEventListener("keydown", hearKey);
  }, [shortcuts]);
}
