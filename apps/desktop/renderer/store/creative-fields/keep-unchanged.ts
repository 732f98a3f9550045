import { isRecord, saysTheSame } from "@tessary/shared-contracts";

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
