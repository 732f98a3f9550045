/*
 * Selects the range, paints it if the keyboard is elsewhere, and then scrolls the nearest
 * scrolling ancestor, but only if the start of the range is not already well in view.
 */
import { TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { layOutWholeText } from "./drawn-in-pieces";
import { paintSelection } from "./selection-in-sight";

/** Selects a range and brings it into view. The keyboard stays where it is. */
export function showRange(view: EditorView, { from, to }: { from: number; to: number }): void {
  view.dispatch(view.state.tr.setSelection(TextSelection.create(view.state.doc, from, to)));
  if (!view.hasFocus()) paintSelection(view, true);
  const scroller = scrollerOf(view.dom);
  if (!scroller) return;
  layOutWholeText(view);
  const { top, bottom } = view.coordsAtPos(from);
  const room = scroller.getBoundingClientRect();
  const margin = room.height / 6;
  // In a room 600 high the margin is 100: a start within the middle 400 stays, any other is moved
  // to 200 below the top.
  if (top > room.top + margin && bottom < room.bottom - margin) return;
  scroller.scrollTop += top - room.top - room.height / 3;
}

function scrollerOf(element: HTMLElement): HTMLElement | undefined {
  for (let at = element.parentElement; at; at = at.parentElement) {
    // An ancestor whose content fits is passed over, even if its style lets it scroll.
    if (at.scrollHeight > at.clientHeight && /auto|scroll/.test(getComputedStyle(at).overflowY)) return at;
  }
  return undefined;
}
