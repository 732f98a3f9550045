/*
 * Orders episode ids by their trailing number and shortens a set of them to a range label. The
 * label is made from the first and last id alone, so gaps between them don't show.
 */
import { isFilledText } from "@tessary/shared-contracts";

const collator = new Intl.Collator();

/** "ep1-13..20" for the episodes from ep1-13 to ep1-20. Nothing without any. */
export function computeEpRange(episodeIds: Iterable<string | undefined>): string | undefined {
  const ids = [...new Set(episodeIds)].filter(isFilledText).sort(compareEpisodeIds);
  const first = ids[0];
  const last = ids.at(-1);
  // A single distinct id is returned as it is, and no ids give undefined.
  if (first === undefined || last === undefined || first === last) return first;
  const shared = sharedBeginning(first, last);
  const [from, to] = [first, last].map((id) => id.slice(shared.length));
  // The short form needs a number on both sides. For "ep" and "ep2" the first remainder is empty,
  // so the label becomes "ep..ep2".
  return isNumber(from) && isNumber(to) ? `${shared}${from}..${to}` : `${first}..${last}`;
}

/** By the number at the end, so that ep9 comes before ep10. */
export function compareEpisodeIds(one: string, other: string): number {
  const a = splitTrailingNumber(one);
  const b = splitTrailingNumber(other);
  if (!a || !b) return collator.compare(one, other);
  if (a.head !== b.head) return collator.compare(a.head, b.head);
  // Equal numbers can still be different ids, such as ep1 and ep01; comparing the whole text then
  // decides.
  return a.number - b.number || collator.compare(one, other);
}

function splitTrailingNumber(id: string): { head: string; number: number } | undefined {
  const digits = /\d+$/.exec(id)?.[0];
  return digits === undefined ? undefined : { head: id.slice(0, -digits.length), number: Number(digits) };
}

/** Never ends within a number. */
function sharedBeginning(one: string, other: string): string {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  // For ep1-13 and ep1-18 the common text is "ep1-1". Dropping its trailing digits leaves "ep1-",
  // which gives "ep1-13..18" instead of "ep1-13..8".
  return one.slice(0, length).replace(/\d+$/, "");
}

const isNumber = (text = "") => /^\d+$/.test(text);
