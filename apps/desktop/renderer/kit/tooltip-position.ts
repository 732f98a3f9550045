export type Placement = "right" | "left" | "top" | "bottom";

/** Pixels between the anchor and the bubble. */
export const TOOLTIP_GAP = 6;
/** Pixels kept free at every edge of the window. */
export const VIEWPORT_PADDING = 4;

/** The bubble's top-left corner. It never changes sides: only its place is kept inside the window. */
export function calcPos(
  rect: Pick<DOMRect, "left" | "top" | "right" | "bottom" | "width" | "height">,
  placement: Placement,
  bubbleW: number,
  bubbleH: number,
): { x: number; y: number } {
  const sideways = placement === "left" || placement === "right";
  let x = rect.left + (rect.width - bubbleW) / 2;
  let y = rect.top + (rect.height - bubbleH) / 2;
  if (placement === "right") x = rect.right + TOOLTIP_GAP;
  if (placement === "left") x = rect.left - TOOLTIP_GAP - bubbleW;
  if (!sideways) y = placement === "top" ? rect.top - TOOLTIP_GAP - bubbleH : rect.bottom + TOOLTIP_GAP;
  return { x: keptInside(x, bubbleW, window.innerWidth), y: keptInside(y, bubbleH, window.innerHeight) };
}

/** A bubble that is not measured yet stays where it is. */
function keptInside(start: number, size: number, room: number): number {
  if (size <= 0) return start;
  return Math.max(VIEWPORT_PADDING, Math.min(start, room - size - VIEWPORT_PADDING));
}
