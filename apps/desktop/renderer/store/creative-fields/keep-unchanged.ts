import { isRecord } from "@tessary/shared-contracts";

/**
 * The content of `next`, made of the objects of `previous` wherever they say the same. A form that shows one of them does
 * not begin anew under the author's hands.
 */
export function keepUnchanged(previous: unknown, next: unknown): unknown {
  if (saysTheSame(previous, next)) return previous;
  if (Array.isArray(previous) && Array.isArray(next)) {
    return next.map((item, index) => keepUnchanged(previous[index], item));
  }
  if (!isRecord(previous) || !isRecord(next)) return next;
  return Object.fromEntries(Object.entries(next).map(([name, value]) => [name, keepUnchanged(previous[name], value)]));
}

/** For stored values. A member that is spelled out as undefined is never stored. Loops, because a book has megabytes. */
function saysTheSame(previous: unknown, next: unknown): boolean {
  if (Object.is(previous, next)) return true;
  if (Array.isArray(previous) && Array.isArray(next)) {
    if (previous.length !== next.length) return false;
    for (let index = 0; index < next.length; index++) {
      if (!saysTheSame(previous[index], next[index])) return false;
    }
    return true;
  }
  if (!isRecord(previous) || !isRecord(next)) return false;
  for (const name in next) if (!saysTheSame(previous[name], next[name])) return false;
  for (const name in previous) if (previous[name] !== undefined && !Object.hasOwn(next, name)) return false;
  return true;
}
