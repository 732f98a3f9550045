/** In pixels of the layers. */
export interface Point {
  x: number;
  y: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Rect extends Point, Size {}

const MAX_SIDE = 1400;

/** The size at which a picture is edited. */
export function workingSize({ width, height }: Size): Size {
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

export const normalizeRect = (start: Point, end: Point): Rect => ({
  x: Math.min(start.x, end.x),
  y: Math.min(start.y, end.y),
  width: Math.abs(start.x - end.x),
  height: Math.abs(start.y - end.y),
});

/** The whole pixels of a layer that a selection takes. It may have been dragged beyond the edges. */
export function cropRegion(rect: Rect, layer: Size): Rect {
  const [x, width] = cropSpan(rect.x, rect.width, layer.width);
  const [y, height] = cropSpan(rect.y, rect.height, layer.height);
  return { x, y, width, height };
}

function cropSpan(start: number, length: number, available: number): [start: number, length: number] {
  const first = Math.min(Math.max(0, Math.floor(start)), available - 1);
  const inside = Math.floor(length + Math.min(0, start));
  return [first, Math.min(Math.max(1, inside), available - first)];
}
