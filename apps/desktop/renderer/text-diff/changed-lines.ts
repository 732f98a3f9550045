/** Lines of one text and those that stand in their place in another. Either side may be empty. */
export interface ChangedLines {
  from: number;
  to: number;
  otherFrom: number;
  otherTo: number;
}

/**
 * What differs between two texts, from top to bottom. Lines that stand once in both hold the comparison together, so the
 * time grows with the length of the texts and not with its square.
 */
export function changedLines(lines: readonly string[], others: readonly string[]): ChangedLines[] {
  const changed: ChangedLines[] = [];
  const open = [{ from: 0, to: lines.length, otherFrom: 0, otherTo: others.length }];
  for (let gap = open.pop(); gap; gap = open.pop()) {
    const { from, to, otherFrom, otherTo } = withoutEqualEnds(gap, lines, others);
    if (from === to && otherFrom === otherTo) continue;
    const rest = { from, to, otherFrom, otherTo };
    const anchors = from === to || otherFrom === otherTo ? [] : uniqueInBoth(rest, lines, others);
    if (anchors.length === 0) {
      changed.push(...lineByLine(rest, lines, others));
      continue;
    }
    // The last gap is looked at last, since the newest is taken first.
    const gaps: ChangedLines[] = [];
    let [start, otherStart] = [from, otherFrom];
    for (const [at, other] of anchors) {
      gaps.push({ from: start, to: at, otherFrom: otherStart, otherTo: other });
      [start, otherStart] = [at + 1, other + 1];
    }
    gaps.push({ from: start, to, otherFrom: otherStart, otherTo });
    open.push(...gaps.reverse());
  }
  return changed;
}

/** The same, with each edited line by itself: of as many lines on both sides, the first became the first, and so on. */
export const changedLineByLine = (lines: Lines, others: Lines): ChangedLines[] =>
  changedLines(lines, others).flatMap((stretch) => {
    const { from, to, otherFrom, otherTo } = stretch;
    if (to - from !== otherTo - otherFrom) return [stretch];
    return Array.from({ length: to - from }, (_, at) => ({
      from: from + at,
      to: from + at + 1,
      otherFrom: otherFrom + at,
      otherTo: otherFrom + at + 1,
    }));
  });

type Lines = readonly string[];

function withoutEqualEnds(gap: ChangedLines, lines: Lines, others: Lines): ChangedLines {
  let { from, to, otherFrom, otherTo } = gap;
  while (from < to && otherFrom < otherTo && lines[from] === others[otherFrom]) {
    from++;
    otherFrom++;
  }
  while (from < to && otherFrom < otherTo && lines[to - 1] === others[otherTo - 1]) {
    to--;
    otherTo--;
  }
  return { from, to, otherFrom, otherTo };
}

/** As many lines on both sides are most likely the same lines, some of them edited. */
function lineByLine(gap: ChangedLines, lines: Lines, others: Lines): ChangedLines[] {
  const { from, to, otherFrom } = gap;
  if (to - from !== gap.otherTo - otherFrom) return [gap];
  const changed: ChangedLines[] = [];
  for (let at = 0; at < to - from; at++) {
    if (lines[from + at] === others[otherFrom + at]) continue;
    const last = changed.at(-1);
    if (last?.to === from + at) {
      last.to++;
      last.otherTo++;
    } else {
      changed.push({
        from: from + at,
        to: from + at + 1,
        otherFrom: otherFrom + at,
        otherTo: otherFrom + at + 1,
      });
    }
  }
  return changed;
}

/** Pairs of equal lines that stand once on either side, as many as keep their order on both. */
function uniqueInBoth(gap: ChangedLines, lines: Lines, others: Lines): [number, number][] {
  const places = uniquePlaces(others, gap.otherFrom, gap.otherTo);
  const pairs: [number, number][] = [];
  for (const [line, at] of uniquePlaces(lines, gap.from, gap.to)) {
    const other = places.get(line);
    if (at >= 0 && other !== undefined && other >= 0) pairs.push([at, other]);
  }
  return longestRising(pairs);
}

/** By line; -1 for one that stands several times. In the order of the text. */
function uniquePlaces(lines: Lines, from: number, to: number): Map<string, number> {
  const places = new Map<string, number>();
  for (let at = from; at < to; at++) {
    const line = lines[at] ?? "";
    places.set(line, places.has(line) ? -1 : at);
  }
  return places;
}

function longestRising(pairs: [number, number][]): [number, number][] {
  const before = new Map<number, number>();
  /** For each length, the pair with the smallest second number that a row of this length can end in. */
  const ends: number[] = [];
  const second = (pair: number | undefined) => pairs[pair ?? -1]?.[1] ?? -1;
  for (const [index, [, other]] of pairs.entries()) {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (second(ends[middle]) < other) low = middle + 1;
      else high = middle;
    }
    const previous = ends[low - 1];
    if (previous !== undefined) before.set(index, previous);
    ends[low] = index;
  }
  const row: [number, number][] = [];
  for (let at = ends.at(-1); at !== undefined; at = before.get(at)) {
    const pair = pairs[at];
    if (pair) row.push(pair);
  }
  return row.reverse();
}
