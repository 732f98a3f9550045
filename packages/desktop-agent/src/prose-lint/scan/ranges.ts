/** A stretch of text in UTF-16 units, the end not included. */
export interface TextRange {
  start: number;
  end: number;
}

// Every list of ranges below is sorted, and no two of its ranges overlap or touch, as `mergeRanges` leaves them.

export function mergeRanges(ranges: readonly TextRange[]): readonly TextRange[] {
  if (ranges.length < 2) return ranges;
  const merged: TextRange[] = [];
  for (const { start, end } of [...ranges].sort((a, b) => a.start - b.start)) {
    const previous = merged.at(-1);
    if (previous && start <= previous.end) previous.end = Math.max(previous.end, end);
    else merged.push({ start, end });
  }
  return merged;
}

export function isMasked(ranges: readonly TextRange[], offset: number): boolean {
  return overlapsRanges(ranges, offset, offset + 1);
}

export function overlapsRanges(ranges: readonly TextRange[], start: number, end: number): boolean {
  const range = firstEndingAfter(ranges, start);
  return range !== undefined && range.start < end;
}

/** Whether one range holds all of it. */
export function rangeContainedBy(ranges: readonly TextRange[], start: number, end: number): boolean {
  const range = firstEndingAfter(ranges, start);
  return range !== undefined && range.start <= start && range.end >= end;
}

/** The parts of the ranges that lie between the two offsets. */
export function clipRanges(ranges: readonly TextRange[], from: number, to: number): TextRange[] {
  const clipped: TextRange[] = [];
  for (let index = countWhile(ranges, ({ end }) => end <= from); index < ranges.length; index++) {
    const range = ranges[index];
    if (!range || range.start >= to) break;
    clipped.push({ start: Math.max(range.start, from), end: Math.min(range.end, to) });
  }
  return clipped;
}

/** What lies between the two offsets and outside the ranges. */
export function complementRanges(ranges: readonly TextRange[], from: number, to: number): TextRange[] {
  const pieces: TextRange[] = [];
  let start = from;
  for (const range of clipRanges(ranges, from, to)) {
    if (range.start > start) pieces.push({ start, end: range.start });
    start = range.end;
  }
  if (start < to) pieces.push({ start, end: to });
  return pieces;
}

/** How many items at the head of a sorted list hold the condition, found by halving. */
export function countWhile<Item>(items: readonly Item[], holds: (item: Item) => boolean): number {
  let low = 0;
  let high = items.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (holds(items[middle] as Item)) low = middle + 1;
    else high = middle;
  }
  return low;
}

function firstEndingAfter(ranges: readonly TextRange[], offset: number): TextRange | undefined {
  return ranges[countWhile(ranges, ({ end }) => end <= offset)];
}
