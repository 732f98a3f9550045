/*
 * Dims the other story lines while the pointer is over something of one line. The hook listens on
 * the page element, finds the line of each event's target and sets or removes a flag directly in
 * the DOM, without React state.
 */
import { useEffect } from "react";

const LINE_MARKS = "[data-line-id], [data-lane-id]";

const lineOf = ({ dataset }: HTMLElement | SVGElement): string | undefined => dataset.lineId ?? dataset.laneId;

/** The line to which the thing under the pointer belongs. */
export function resolveHoverLine(target: EventTarget | null): string | undefined {
  // `closest` starts at the target itself, so the innermost marked element wins.
  const marked = target instanceof Element ? target.closest<HTMLElement>(LINE_MARKS) : null;
  return marked ? lineOf(marked) : undefined;
}

/** Everything of the other lines steps back. Nothing is drawn anew: the existing elements get a flag. */
export function applyLineHover(root: Element, hovered: string | undefined): void {
  for (const element of root.querySelectorAll<HTMLElement>(LINE_MARKS)) {
    // With nothing hovered the condition is false throughout, which removes every flag.
    element.toggleAttribute("data-line-dimmed", hovered !== undefined && lineOf(element) !== hovered);
  }
}

export function useLineHover(page: HTMLElement | null): void {
  useEffect(() => {
    if (!page) return;
    let hovered: string | undefined;
    const hover = (line: string | undefined) => {
      // `pointerover` fires again for each child crossed; without this check each would walk all
      // marked elements.
      if (line === hovered) return;
      hovered = line;
      applyLineHover(page, line);
    };
    const hearOver = (event: PointerEvent) => hover(resolveHoverLine(event.target));
    const hearLeave = () => hover(undefined);
    page.addEventListener("pointerover", hearOver);
    page.addEventListener("pointerleave", hearLeave);
    return () => {
      page.removeEventListener("pointerover", hearOver);
      page.removeEventListener("pointerleave", hearLeave);
      // Flags would otherwise outlast the listeners.
      applyLineHover(page, undefined);
    };
  }, [page]);
}
