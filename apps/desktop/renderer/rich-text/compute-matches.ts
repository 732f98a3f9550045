import { escapeRegExp } from "@tessary/shared-contracts";

/** Offsets in the searched text; `end` is the first character behind the match. */
export interface FindMatch {
  start: number;
  end: number;
}

/** All places where the query stands, in order and without overlaps. It is taken literally. */
export function computeMatches(text: string, query: string, caseSensitive: boolean): FindMatch[] {
  if (query === "") return [];
  // An expression, since a text in lower case can be longer than the text itself.
  const pattern = new RegExp(escapeRegExp(query), caseSensitive ? "g" : "gi");
  return Array.from(text.matchAll(pattern), ({ index, 0: found }) => ({ start: index, end: index + found.length }));
}
