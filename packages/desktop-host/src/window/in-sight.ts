import type { Rect } from "../platform";

/** Whether one of the displays shows a part of the window. Touching edges do not count. */
export function isInSight(window: Rect, displays: readonly Rect[]): boolean {
  return displays.some(
    ({ x, y, width, height }) =>
      x < window.x + window.width && window.x < x + width && y < window.y + window.height && window.y < y + height,
  );
}
