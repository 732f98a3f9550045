import { lineColour } from "../kit/line-colour";

export const LINE_PALETTE_SIZE = 12;

/** A story line's place in the palette of `kit/line-colour`. Of more than twelve lines, some look alike. */
export const lineHueIndex = (lineId: string): number => hashLineId(lineId) % LINE_PALETTE_SIZE;

/** The class that gives an element the colour of its line. */
export const lineHueClass = (lineId: string): string => lineColour(lineHueIndex(lineId));

/** djb2 over UTF-16 units: a line keeps its colour over sessions. */
export function hashLineId(lineId: string): number {
  let hash = 5381;
  for (let place = 0; place < lineId.length; place++) hash = (hash * 33 + lineId.charCodeAt(place)) | 0;
  return Math.abs(hash);
}
