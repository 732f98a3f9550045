import { isRecord } from "@tessary/shared-contracts";

/**
 * The content of `next`, made of the objects of `previous` wherever they say the same. A form that shows one of them does
 * not begin anew under the author's hands.
 */
export function keepUnchanged(previous: unknown, next: unknown): unknown {
  if (previous === next) return previous;
  if (Array.isArray(previous) && Array.isArray(next)) {
    const items = next.map((item, index) => keepUnchanged(previous[index], item));
    const isSame = items.length === previous.length && items.every((item, index) => Object.is(item, previous[index]));
    return isSame ? previous : items;
  }
  if (!isRecord(previous) || !isRecord(next)) return next;
  const members = Object.entries(next).map(([name, value]) => [name, keepUnchanged(previous[name], value)] as const);
  // A member that is spelled out as undefined never reaches the document.
  const countGiven = (record: Record<string, unknown>) =>
    Object.values(record).filter((value) => value !== undefined).length;
  const isSame =
    countGiven(previous) === countGiven(next) && members.every(([name, value]) => Object.is(value, previous[name]));
  return isSame ? previous : Object.fromEntries(members);
}
