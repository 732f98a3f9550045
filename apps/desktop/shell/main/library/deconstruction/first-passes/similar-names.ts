import { createNameFinder } from "@tessary/shared-contracts";
import { mapInTurns } from "../../../ground/in-turns";

/** By the place of a similar name in the list, whether one of the two contains the other. */
export type SimilarNames = ReadonlyMap<number, boolean>;

/** A name of one character stands in too many others to say anything. */
const SHORTEST_CONTAINED = 2;

/**
 * For a name of the list, those behind it that are at most one edit away or contain it, or are contained in it. Two names
 * that are one edit apart are equal once a character is left out of one or both: that finds them without comparing all.
 */
export async function indexSimilarNames(names: readonly string[]): Promise<(at: number) => SimilarNames> {
  const placeOf = new Map(names.map((name, at) => [name, at]));
  const findNames = createNameFinder(names);
  const byShortened = new Map<string, number[]>();
  const containing = new Map<number, number[]>();
  await mapInTurns(names.entries(), ([at, name]) => {
    for (const shortened of shortenedForms(name)) push(byShortened, shortened, at);
    for (const inner of findNames(name)) {
      const other = placeOf.get(inner) ?? at;
      if (other !== at && inner.length >= SHORTEST_CONTAINED)
        push(containing, Math.min(at, other), Math.max(at, other));
    }
  });

  return (at) => {
    const name = names[at] ?? "";
    const similar = new Map<number, boolean>();
    for (const other of containing.get(at) ?? []) similar.set(other, true);
    for (const shortened of shortenedForms(name)) {
      const alike = byShortened.get(shortened) ?? [];
      for (let last = alike.length - 1; last >= 0; last--) {
        const other = alike[last] ?? at;
        if (other <= at) break;
        if (!similar.has(other) && isDeconEditDistanceAtMostOne(name, names[other] ?? "")) similar.set(other, false);
      }
    }
    return similar;
  };
}

/** The name itself, and with each of its characters left out. */
function shortenedForms(name: string): Set<string> {
  const forms = new Set([name]);
  for (let at = 0; at < name.length; at++) forms.add(name.slice(0, at) + name.slice(at + 1));
  return forms;
}

/** One character put in, left out or replaced by another. */
export function isDeconEditDistanceAtMostOne(a: string, b: string): boolean {
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a];
  if (longer.length - shorter.length > 1) return false;
  let at = 0;
  while (at < shorter.length && shorter[at] === longer[at]) at++;
  const rest = longer.slice(at + 1);
  return rest === shorter.slice(longer.length === shorter.length ? at + 1 : at);
}

function push<Key>(lists: Map<Key, number[]>, key: Key, item: number): void {
  const list = lists.get(key);
  if (list) list.push(item);
  else lists.set(key, [item]);
}
