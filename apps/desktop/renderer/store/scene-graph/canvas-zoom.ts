export const CANVAS_ZOOM_MIN = 0.05;
export const CANVAS_ZOOM_MAX = 1.5;
export const CANVAS_ZOOM_DEFAULT = 1;
export const CANVAS_ZOOM_STEP = 0.1;
/** Per unit that the wheel reports. */
export const WHEEL_ZOOM_SENSITIVITY = 0.002;

export const clampCanvasZoom = (zoom: number): number =>
  Number.isFinite(zoom) ? Math.min(CANVAS_ZOOM_MAX, Math.max(CANVAS_ZOOM_MIN, zoom)) : CANVAS_ZOOM_DEFAULT;

/** Steps end on whole percents, so that a few of them in both directions lead back. */
export const stepCanvasZoom = (zoom: number, direction: 1 | -1): number =>
  clampCanvasZoom(Math.round((clampCanvasZoom(zoom) + direction * CANVAS_ZOOM_STEP) * 100) / 100);

/** Turning the wheel towards oneself gives a positive delta and zooms out. */
export function zoomFromWheel(zoom: number, delta: number): number {
  const present = clampCanvasZoom(zoom);
  if (!Number.isFinite(delta)) return present;
  const turned = present * Math.exp(-delta * WHEEL_ZOOM_SENSITIVITY);
  return Number.isFinite(turned) ? clampCanvasZoom(turned) : CANVAS_ZOOM_MAX;
}

/** The zoom at which the whole content is as wide as the viewport. `contentWidth` is measured at the present zoom. */
export function fitCanvasZoom(zoom: number, viewportWidth: number, contentWidth: number): number {
  const present = clampCanvasZoom(zoom);
  if (!(viewportWidth > 0 && contentWidth > 0)) return present;
  return clampCanvasZoom((viewportWidth / contentWidth) * present);
}
