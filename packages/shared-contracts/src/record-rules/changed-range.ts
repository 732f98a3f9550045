/** Where two versions of a list differ: what lies before and behind is the same objects in the same order. Ends are exclusive. */
export interface ChangedRange {
  from: number;
  formerEnd: number;
  end: number;
}

export function changedRange(former: readonly unknown[], list: readonly unknown[]): ChangedRange {
  let formerEnd = former.length;
  let end = list.length;
  let from = 0;
  while (from < formerEnd && from < end && former[from] === list[from]) from++;
  while (formerEnd > from && end > from && former[formerEnd - 1] === list[end - 1]) {
    formerEnd--;
    end--;
  }
  return { from, formerEnd, end };
}
