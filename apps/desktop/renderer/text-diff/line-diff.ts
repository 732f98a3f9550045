/** One row of the comparison. The side that has no line is empty and numbered 0. */
export interface DiffLine {
  type: "same" | "add" | "remove";
  left: string;
  right: string;
  /** From 1. */
  lineLeft: number;
  lineRight: number;
}

/** For the index of a changed row, the line on the other side that it is compared with word by word. */
export interface LinePairs {
  left: Map<number, string>;
  right: Map<number, string>;
}

/** How many lines ahead a match is looked for. */
const LOOK_AHEAD = 9;

/** Aligns two texts line by line in one pass, which is enough for prose whose paragraphs are single lines. */
export function computeDiff(oldText: string, newText: string): DiffLine[] {
  const before = oldText.split("\n");
  const after = newText.split("\n");
  const rows: DiffLine[] = [];
  let i = 0;
  let j = 0;

  const remove = (count: number) => {
    for (const end = i + count; i < end; i++) rows.push(removed(before[i] ?? "", i + 1));
  };
  const add = (count: number) => {
    for (const end = j + count; j < end; j++) rows.push(added(after[j] ?? "", j + 1));
  };

  while (i < before.length || j < after.length) {
    const left = before[i];
    const right = after[j];
    if (left !== undefined && left === right) {
      rows.push({ type: "same", left, right, lineLeft: i + 1, lineRight: j + 1 });
      i++;
      j++;
      continue;
    }
    const match = nextMatch(before, i, after, j);
    if (match) {
      remove(match.removed);
      add(match.added);
    } else {
      if (left !== undefined) remove(1);
      if (right !== undefined) add(1);
    }
  }
  return rows;
}

/** The nearest place where both sides meet again. At the same distance a removal is the simpler explanation. */
function nextMatch(before: string[], i: number, after: string[], j: number) {
  if (i >= before.length || j >= after.length) return undefined;
  for (let distance = 1; distance <= LOOK_AHEAD; distance++) {
    if (before[i + distance] === after[j]) return { removed: distance, added: 0 };
    if (after[j + distance] === before[i]) return { removed: 0, added: distance };
  }
  return undefined;
}

function removed(left: string, lineLeft: number): DiffLine {
  return { type: "remove", left, right: "", lineLeft, lineRight: 0 };
}

function added(right: string, lineRight: number): DiffLine {
  return { type: "add", left: "", right, lineLeft: 0, lineRight };
}

/** Pairs each run of removed rows with the run of added rows right behind it, in order. */
export function pairChangedLines(rows: readonly DiffLine[]): LinePairs {
  const pairs: LinePairs = { left: new Map(), right: new Map() };
  let at = 0;
  while (at < rows.length) {
    const firstRemoved = at;
    while (rows[at]?.type === "remove") at++;
    const firstAdded = at;
    while (rows[at]?.type === "add") at++;
    const count = Math.min(firstAdded - firstRemoved, at - firstAdded);
    for (let step = 0; step < count; step++) {
      pairs.left.set(firstRemoved + step, rows[firstAdded + step]?.right ?? "");
      pairs.right.set(firstAdded + step, rows[firstRemoved + step]?.left ?? "");
    }
    if (at === firstRemoved) at++;
  }
  return pairs;
}
