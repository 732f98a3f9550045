import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { useLayer } from "../../kit/layers";
import { isComposing } from "../keys";

const FOCUSABLE = "a[href], button, input, select, textarea, [contenteditable='true'], [tabindex]";

/**
 * For a surface that is drawn by hand and lies over the page; the kit's dialogs bring all this. It gets the focus when
 * it opens, keeps Tab inside and closes on Escape, as long as nothing lies above it.
 */
export function useDialogA11y(ref: RefObject<HTMLElement | null>, onClose: () => void): void {
  const latestClose = useRef(onClose);
  useLayoutEffect(() => {
    latestClose.current = onClose;
  });
  const isForThis = useLayer(true);
  const latestIsForThis = useRef(isForThis);

  // Once for each opening: a surface that took the focus at every drawing would throw the author out of its fields.
  useEffect(() => {
    ref.current?.focus();
    const hearKey = (event: KeyboardEvent) => {
      // A list or an inline field inside has answered it.
      if (event.defaultPrevented || isComposing(event)) return;
      if (event.key === "Escape" && latestIsForThis.current(event)) latestClose.current();
      if (event.key === "Tab" && ref.current && latestIsForThis.current(event)) keepInside(ref.current, event);
    };
    window.addEventListener("keydown", hearKey);
    return () => window.removeEventListener("keydown", hearKey);
  }, [ref]);
}

function keepInside(panel: HTMLElement, event: KeyboardEvent) {
  const stops = [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && !element.matches(":disabled") && element.checkVisibility(),
  );
  const [first, last] = [stops.at(0), stops.at(-1)];
  const isOutside = !panel.contains(document.activeElement);
  const leaves = document.activeElement === (event.shiftKey ? first : last) || document.activeElement === panel;
  if (!first || !last || !(isOutside || leaves)) return;
  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}
