/*
 * Draws on, cuts and reads the canvases of the picture editor, in canvas pixels and not in those
 * of the screen. The canvas functions get their context through contextOf and keep nothing between
 * calls, but the canvas itself does: styles set on its context last until they are changed,
 * restored or reset by a new size.
 */
import { cropRegion, type Point, type Rect, type Size } from "./geometry";

const SHADE = "rgba(0, 0, 0, 0.28)";

export function contextOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  // Every step and every crop reads the layers back.
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("This canvas cannot be drawn on");
  return context;
}

export const clear = (canvas: HTMLCanvasElement) => contextOf(canvas).clearRect(0, 0, canvas.width, canvas.height);

/** Also empties the layer. */
export const resize = (canvas: HTMLCanvasElement, { width, height }: Size) => Object.assign(canvas, { width, height });

export function drawSegment(canvas: HTMLCanvasElement, from: Point, to: Point, colour: string, width: number): void {
  const context = contextOf(canvas);
  // Round ends let the short segments of one stroke meet without notches where the direction
  // changes.
  Object.assign(context, { lineCap: "round", lineJoin: "round", lineWidth: width, strokeStyle: colour });
  context.beginPath();
  context.moveTo(from.x, from.y);
  context.lineTo(to.x, to.y);
  context.stroke();
}

/** The outline of the ellipse that fills the rectangle. */
export function drawEllipse(canvas: HTMLCanvasElement, rect: Rect, colour: string, width: number): void {
  const context = contextOf(canvas);
  // An ellipse is given by its centre and radii: a rectangle at 10, 20 of 40 by 60 has its centre
  // at 30, 50 and radii of 20 and 30.
  const [radiusX, radiusY] = [rect.width / 2, rect.height / 2];
  Object.assign(context, { lineWidth: width, strokeStyle: colour });
  context.beginPath();
  context.ellipse(rect.x + radiusX, rect.y + radiusY, radiusX, radiusY, 0, 0, 2 * Math.PI);
  context.stroke();
}

/** Shades everything but the selection. */
export function drawSelection(canvas: HTMLCanvasElement, { x, y, width, height }: Rect, lineWidth: number): void {
  const context = contextOf(canvas);
  // Without save and restore the dashes would stay on the context, and the next ellipse drawn on
  // this canvas would be dashed too.
  context.save();
  Object.assign(context, { fillStyle: SHADE, strokeStyle: "#ffffff", lineWidth });
  // The order matters: the shade covers everything, then the selection is cleared out of it, and
  // the outline comes last so that neither step wipes it.
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.clearRect(x, y, width, height);
  context.setLineDash([8, 6]);
  context.strokeRect(x, y, width, height);
  context.restore();
}

/** Cuts a layer to the part of the selection that lies on it. */
export function cropCanvas(canvas: HTMLCanvasElement, rect: Rect): void {
  // At least one pixel is left in each direction, which getImageData needs: it throws for a width
  // or height of zero.
  const { x, y, width, height } = cropRegion(rect, canvas);
  // Read before the resize, which empties the canvas.
  const pixels = contextOf(canvas).getImageData(x, y, width, height);
  resize(canvas, { width, height });
  contextOf(canvas).putImageData(pixels, 0, 0);
}

export function canvasHasPaint(canvas: HTMLCanvasElement): boolean {
  const { data } = contextOf(canvas).getImageData(0, 0, canvas.width, canvas.height);
  // Each pixel has four bytes, with alpha as the fourth: 3, 7, 11 and so on. Black paint therefore
  // counts, and a see-through pixel doesn't.
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] !== 0) return true;
  return false;
}

/** White where the layer is see-through, and see-through where it is painted. */
export function inverseOf(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const inverse = document.createElement("canvas");
  resize(inverse, canvas);
  const context = contextOf(inverse);
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  // From here on, drawing takes away instead of adding: opaque paint leaves a hole, and the
  // half-opaque edge of a stroke leaves half of the white.
  context.globalCompositeOperation = "destination-out";
  context.drawImage(canvas, 0, 0);
  return inverse;
}

/** For a colour of three or six hexadecimal digits. */
export function withAlpha(hex: string, alpha: number): string {
  const digits = hex.replace("#", "");
  // Three digits are doubled one by one: "abc" becomes "aabbcc", which is read as 170, 187 and
  // 204.
  const long = digits.length === 3 ? digits.replace(/./g, "$&$&") : digits;
  const channels = [0, 2, 4].map((at) => Number.parseInt(long.slice(at, at + 2), 16));
  return `rgba(${channels.join(", ")}, ${alpha})`;
}
