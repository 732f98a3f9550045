import { WORKBENCH_GEOMETRY } from "../../store/scene-graph/workbench-layout";

// The scenes of one line, laid like bricks: each in the first gap, from the top, that is free over all its chapters.

/** Unscaled pixels. They describe a chip as `scene-chip.module.css` draws it. */
export const WORKBENCH_PACKING_GEO = {
  colWidth: WORKBENCH_GEOMETRY.chapterMinWidth,
  chipGapY: 2,
  lanePadTop: 2.4,
  lanePadBottom: 2.4,
  lineHeight: 16.848,
  /** Paddings and borders are those of both sides together. */
  chipPadY: 4,
  chipBorderY: 2,
  minChipHeight: 26,
  minLaneHeight: 40,
  chipPadX: 9.6,
  ordinalWidth: 18,
  ordinalHeight: 18,
  ordinalGapX: 4,
  /** Of a Chinese character. */
  charWidth: 12.48,
  /** In a line of a title, for each chapter that the chip covers. */
  charsPerExtraCol: 2,
} as const;

type PackingGeometry = Readonly<Record<keyof typeof WORKBENCH_PACKING_GEO, number>>;

export interface PackingChip {
  nodeId: string;
  colStart: number;
  colEnd: number;
  title: string;
  readIndex: number;
  measuredHeight?: number;
  measuredWidth?: number;
}

/** `y` counts from the top of the lane. A chip begins at the left edge of its first chapter. */
export interface PackedBox {
  y: number;
  width: number;
  height: number;
}

export interface PackedLane {
  byNode: ReadonlyMap<string, PackedBox>;
  /** At least so high has the lane to be. */
  laneHeight: number;
}

/** The width of a title in Chinese characters; a Latin letter is half as wide. */
export function titleUnits(title: string): number {
  let units = 0;
  for (let place = 0; place < title.length; place++) {
    const unit = title.charCodeAt(place);
    // The second half of a pair belongs to the character before it.
    if (unit < 0xdc00 || unit > 0xdfff) units += unit > 127 ? 1 : 0.5;
  }
  return units;
}

export function charsPerLineBudget(spanCols: number, geo: PackingGeometry = WORKBENCH_PACKING_GEO): number {
  const room = geo.colWidth - geo.chipPadX - geo.ordinalWidth - geo.ordinalGapX;
  return Math.max(1, Math.floor(room / geo.charWidth), geo.charsPerExtraCol * spanCols);
}

/** For a chip that has not been drawn yet. */
export function estimateChipHeight(
  title: string,
  spanCols: number,
  geo: PackingGeometry = WORKBENCH_PACKING_GEO,
): number {
  const lines = Math.max(1, Math.ceil(titleUnits(title) / charsPerLineBudget(spanCols, geo)));
  return Math.max(geo.minChipHeight, Math.ceil(lines * geo.lineHeight + geo.chipPadY + geo.chipBorderY));
}

export function chipHeightFromContent(titleBoxHeight: number, geo: PackingGeometry = WORKBENCH_PACKING_GEO): number {
  const content = Number.isFinite(titleBoxHeight) ? titleBoxHeight : 0;
  return Math.max(geo.minChipHeight, Math.max(geo.ordinalHeight, content) + geo.chipPadY + geo.chipBorderY);
}

interface Placed {
  top: number;
  bottom: number;
}

export function packLaneChips(chips: readonly PackingChip[], geo: PackingGeometry = WORKBENCH_PACKING_GEO): PackedLane {
  const byNode = new Map<string, PackedBox>();
  /** What stands in each chapter, from top to bottom. */
  const columns = new Map<number, Placed[]>();
  let greatestBottom = 0;
  for (const chip of inReadingOrder(chips)) {
    const [start, end] = [chip.colStart, Math.max(chip.colStart, chip.colEnd)];
    const spanCols = end - start + 1;
    const height = chip.measuredHeight ?? estimateChipHeight(chip.title, spanCols, geo);
    const width = chip.measuredWidth ?? spanCols * geo.colWidth;
    const top = lowestFreeTop(blockersOf(columns, start, end), height, geo.chipGapY);
    const placed = { top, bottom: top + height };
    for (let column = start; column <= end; column++) insertFromTop(columns, column, placed);
    greatestBottom = Math.max(greatestBottom, placed.bottom);
    byNode.set(chip.nodeId, { y: roundPx(geo.lanePadTop + top), width: roundPx(width), height: roundPx(height) });
  }
  const laneHeight = roundPx(Math.max(geo.minLaneHeight, geo.lanePadTop + greatestBottom + geo.lanePadBottom));
  return { byNode, laneHeight };
}

function inReadingOrder(chips: readonly PackingChip[]): PackingChip[] {
  const place = ({ readIndex }: PackingChip) => (Number.isFinite(readIndex) ? readIndex : Number.MAX_VALUE);
  return chips.toSorted((a, b) => place(a) - place(b));
}

/** From top to bottom. A chip that covers several of the chapters stands in it several times, which does no harm. */
function blockersOf(columns: ReadonlyMap<number, Placed[]>, start: number, end: number): readonly Placed[] {
  if (start === end) return columns.get(start) ?? [];
  const blockers: Placed[] = [];
  for (let column = start; column <= end; column++) blockers.push(...(columns.get(column) ?? []));
  return blockers.sort((a, b) => a.top - b.top);
}

function lowestFreeTop(blockers: readonly Placed[], height: number, gap: number): number {
  let top = 0;
  for (const blocker of blockers) {
    if (blocker.top >= top + height + gap) break;
    top = Math.max(top, blocker.bottom + gap);
  }
  return top;
}

function insertFromTop(columns: Map<number, Placed[]>, column: number, placed: Placed) {
  const stack = columns.get(column);
  if (!stack) {
    columns.set(column, [placed]);
    return;
  }
  const after = stack.findLastIndex(({ top }) => top <= placed.top);
  stack.splice(after + 1, 0, placed);
}

const roundPx = (pixels: number) => Math.round(pixels * 100) / 100;
