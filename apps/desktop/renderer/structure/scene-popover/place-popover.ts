import type { Point } from "../grid-geometry";

// Where the popover stands, in pixels of the window.

export interface Bounds {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface PopoverPlace {
  left: number;
  top: number;
  maxHeight: number;
}

interface Size {
  width: number;
  height: number;
}

/** Between the pointer and the nearest edge. */
const POPOVER_POINTER_OFFSET = 14;
/** To the edges of the page. */
const POPOVER_EDGE_MARGIN = 12;
/** The same, while the author drags it. */
const POPOVER_DRAG_MARGIN = 4;
/** So much of the header stays above the lower edge. */
const POPOVER_DRAG_HEADER_KEEP = 40;
/** What is pinned at the top of the page, and its height when none of it is to be seen. */
const TOP_CHROME_SELECTORS = [".structure-zoombar", ".timeline-minimap"];
const POPOVER_TOP_CHROME_BAND_FALLBACK = 102;

/** The lower bound wins. */
const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

export function resolvePopoverBounds(page: Element | null | undefined): Bounds {
  const { left, top, right, bottom } = page?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight);
  return { left, top: page ? topChromeFloor(page, { top, bottom }) : top, right, bottom };
}

export function topChromeFloor(page: Element, { top, bottom }: Pick<Bounds, "top" | "bottom">): number {
  const chrome = [...page.querySelectorAll(TOP_CHROME_SELECTORS.join())]
    .map((element) => element.getBoundingClientRect())
    .filter(({ width, height }) => width > 0 && height > 0);
  const floor =
    chrome.length > 0 ? Math.max(...chrome.map((rect) => rect.bottom)) : top + POPOVER_TOP_CHROME_BAND_FALLBACK;
  return clamp(floor, top, bottom);
}

/** Beside the point: to its right and below, where there is room. */
export function placePopover({ x, y }: Point, { width, height }: Size, bounds: Bounds): PopoverPlace {
  const least = { left: bounds.left + POPOVER_EDGE_MARGIN, top: bounds.top + POPOVER_EDGE_MARGIN };
  const most = { right: bounds.right - POPOVER_EDGE_MARGIN, bottom: bounds.bottom - POPOVER_EDGE_MARGIN };

  const right = x + POPOVER_POINTER_OFFSET;
  const left = right + width > most.right ? x - width - POPOVER_POINTER_OFFSET : right;

  const below = y + POPOVER_POINTER_OFFSET;
  const above = y - POPOVER_POINTER_OFFSET - height;
  const wanted = below + height <= most.bottom ? below : Math.max(above, least.top);
  const top = clamp(wanted, least.top, most.bottom - height);
  return { left: clamp(left, least.left, most.right - width), top, maxHeight: Math.max(0, most.bottom - top) };
}

/** For a corner that the author drags somewhere, or that a smaller window leaves outside. */
export function clampDragPosition(left: number, top: number, width: number, bounds: Bounds): PopoverPlace {
  const placedTop = clamp(top, bounds.top + POPOVER_DRAG_MARGIN, bounds.bottom - POPOVER_DRAG_HEADER_KEEP);
  return {
    left: clamp(left, bounds.left + POPOVER_DRAG_MARGIN, bounds.right - width - POPOVER_DRAG_MARGIN),
    top: placedTop,
    maxHeight: Math.max(0, bounds.bottom - POPOVER_DRAG_MARGIN - placedTop),
  };
}
