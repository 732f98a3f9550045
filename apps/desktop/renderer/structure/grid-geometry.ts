import { MAX_CHAPTER_TRACKS } from "../store/scene-graph/scene-chapters";
import { bucketKey, WORKBENCH_GEOMETRY } from "../store/scene-graph/workbench-layout";

// Both halves of the page lie in one grid: labels of lines, a column for each chapter, and one for the scenes that wait for
// a chapter. Lengths are unscaled pixels of the canvas. What is drawn over the causal half counts from its upper left
// corner, so that y = 0 is the top of its header row.

export const TIMELINE_GEOMETRY = {
  laneLabelWidth: 160,
  headerHeight: 32,
  /** Of a row that has not been measured. */
  rowHeight: 64,
  /** Around the cards of a cell, and between them. */
  cellStackPadding: 4,
  timelineScrollPadding: 12,
  volumeBandHeight: 22,
  /** A block of 3 pixels and one between. */
  minimapColSlotWidth: 4,
} as const;

const chapterTracksOf = (count: number): number => Math.min(MAX_CHAPTER_TRACKS, Math.max(0, Math.floor(count)));

/** Columns behind the labels. */
export const sharedTrackCount = (chapters: number): number => chapterTracksOf(chapters) + 1;

/**
 * The template that the canvas gives to both halves: a chapter is as wide as its widest content in either. Chapters of
 * known widths share one track.
 */
export function sharedColumnTracks(chapters: number, widths?: readonly number[]): string {
  const tracks = chapterTracksOf(chapters);
  const chapterTracks = widths
    ? `${cumulativeOffsets(widths).at(-1)}px`
    : `repeat(${tracks}, minmax(${WORKBENCH_GEOMETRY.chapterMinWidth}px, max-content))`;
  return [
    `${TIMELINE_GEOMETRY.laneLabelWidth}px`,
    ...(tracks > 0 || widths ? [chapterTracks] : []),
    `${WORKBENCH_GEOMETRY.pendingColumnWidth}px`,
  ].join(" ");
}

/** Until the columns have been measured. */
export const nominalChapterWidths = (chapters: number): number[] => [
  ...Array<number>(chapterTracksOf(chapters)).fill(WORKBENCH_GEOMETRY.chapterMinWidth),
  WORKBENCH_GEOMETRY.pendingColumnWidth,
];

export const nominalTimelineRegionWidth = (chapters: number): number =>
  2 * TIMELINE_GEOMETRY.timelineScrollPadding +
  TIMELINE_GEOMETRY.laneLabelWidth +
  nominalChapterWidths(chapters).reduce((sum, width) => sum + width, 0);

/** Where each row or column begins, and where the last one ends. A size that is not known takes no room. */
export function cumulativeOffsets(sizes: readonly number[]): number[] {
  const offsets = [0];
  let end = 0;
  for (const size of sizes) {
    if (Number.isFinite(size) && size > 0) end += size;
    offsets.push(end);
  }
  return offsets;
}

/** Names one cell. `column` is a chapter, or -1 for the waiting scenes. */
export const stackBucketKey = bucketKey;

/** From the top to the bottom of one card. */
export interface CardBand {
  top: number;
  height: number;
}

/** The measured cards of each cell, by `stackBucketKey` and from top to bottom. */
export type StackBands = ReadonlyMap<string, readonly CardBand[]>;

export const isUsableBand = (band: CardBand | undefined): band is CardBand =>
  band !== undefined && Number.isFinite(band.top) && Number.isFinite(band.height) && band.height >= 0;

export function stackBandsEqual(a: StackBands, b: StackBands): boolean {
  if (a === b) return true;
  if (a.size !== b.size) return false;
  for (const [key, bands] of a) {
    const others = b.get(key);
    if (others?.length !== bands.length) return false;
    if (bands.some((band, at) => band.top !== others[at]?.top || band.height !== others[at]?.height)) return false;
  }
  return true;
}

/** A place in the grid: which lane and column, and which card of how many in that cell. */
export interface GridPlace {
  rowIndex: number;
  colIndex: number;
  stackSize: number;
  subIndex: number;
  /** They name the cell whose cards were measured. */
  lineId?: string;
  colValue?: number;
}

export interface GridOffsets {
  rowOffsets: readonly number[];
  colOffsets: readonly number[];
}

export interface Point {
  x: number;
  y: number;
}

/** The middle of a card, where its edges begin and end. Undefined outside the grid. */
export function resolveEndpointPixel(
  place: GridPlace,
  { rowOffsets, colOffsets }: GridOffsets,
  bands: StackBands,
): Point | undefined {
  const [top, bottom] = [rowOffsets[place.rowIndex], rowOffsets[place.rowIndex + 1]];
  const [left, right] = [colOffsets[place.colIndex], colOffsets[place.colIndex + 1]];
  if (top === undefined || bottom === undefined || left === undefined || right === undefined) return undefined;

  const { size, position } = placeInStack(place);
  const band = measuredBand(place, position, bands);
  const rowHeight = Math.max(0, bottom - top);
  return {
    x: TIMELINE_GEOMETRY.laneLabelWidth + left + Math.max(0, right - left) / 2,
    y: band ? band.top + band.height / 2 : TIMELINE_GEOMETRY.headerHeight + top + rowHeight * ((position + 0.5) / size),
  };
}

function placeInStack({ stackSize, subIndex }: GridPlace): { size: number; position: number } {
  const size = Number.isFinite(stackSize) ? Math.max(1, Math.floor(stackSize)) : 1;
  const position = Number.isFinite(subIndex) ? Math.min(size - 1, Math.max(0, Math.floor(subIndex))) : 0;
  return { size, position };
}

function measuredBand({ lineId, colValue }: GridPlace, position: number, bands: StackBands): CardBand | undefined {
  if (lineId === undefined || colValue === undefined || !Number.isInteger(colValue)) return undefined;
  const band = bands.get(stackBucketKey(lineId, colValue))?.[position];
  return isUsableBand(band) ? band : undefined;
}

/** The column under `x`, which counts from the left edge of the first chapter. Beside the grid it is the nearest one. */
export function colIndexAtX(colOffsets: readonly number[], x: number): number {
  let low = 0;
  let high = Math.max(0, colOffsets.length - 2);
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if ((colOffsets[middle] ?? 0) <= x) low = middle;
    else high = middle - 1;
  }
  return low;
}
