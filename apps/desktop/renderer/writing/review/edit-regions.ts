/** Lines that the search for the next common line looks ahead. */
const LOOK_AHEAD_LINES = 9;

/** In how many places the author changed lines of a draft. Changed lines that follow each other are one place. */
export function countEditRegions(draft: string, edited: string): number {
  if (draft === edited) return 0;
  const before = draft.split("\n");
  const after = edited.split("\n");
  let beforeAt = 0;
  let afterAt = 0;
  let regions = 0;
  let isInRegion = false;
  while (beforeAt < before.length || afterAt < after.length) {
    if (isSameLine(before, beforeAt, after, afterAt)) {
      beforeAt++;
      afterAt++;
      isInRegion = false;
      continue;
    }
    const { removed, inserted } = nextCommonLine(before, beforeAt, after, afterAt);
    beforeAt = Math.min(beforeAt + removed, before.length);
    afterAt = Math.min(afterAt + inserted, after.length);
    if (!isInRegion) regions++;
    isInRegion = true;
  }
  return regions;
}

/** Past the end there is no line, and none equals it. */
const isSameLine = (before: readonly string[], beforeAt: number, after: readonly string[], afterAt: number) =>
  beforeAt < before.length && afterAt < after.length && before[beforeAt] === after[afterAt];

/** Without a common line close by, one line was replaced by another. */
function nextCommonLine(before: readonly string[], beforeAt: number, after: readonly string[], afterAt: number) {
  for (let lines = 1; lines <= LOOK_AHEAD_LINES; lines++) {
    if (isSameLine(before, beforeAt + lines, after, afterAt)) return { removed: lines, inserted: 0 };
    if (isSameLine(before, beforeAt, after, afterAt + lines)) return { removed: 0, inserted: lines };
  }
  return { removed: 1, inserted: 1 };
}
