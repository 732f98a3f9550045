import { groupByKey } from "../../record-rules/keyed-list";
import { type CardIndexEntry, firstCardBy } from "./cast-names";

/**
 * How often the text names each card, in card order; cards that it never names are left out. Where names begin at one
 * place the longest counts, and what lies inside a counted name does not: 李玄机 is no mention of 李玄.
 */
export function buildCoarseScan(text: string, cardIndex: readonly CardIndexEntry[]): Map<string, number> {
  const owners = firstCardBy(cardIndex, ({ name, aliases = [] }) => [name, ...aliases]);
  const names = [...owners.keys()].filter((name) => name !== "").sort((a, b) => b.length - a.length);
  // Few names begin with any one character, so that hundreds of cards cost hardly more than one.
  const namesByStart = groupByKey(names, (name) => name.charCodeAt(0));

  const counts = new Map<string, number>();
  for (let at = 0; at < text.length; ) {
    const name = namesByStart
      .get(text.charCodeAt(at))
      ?.find((candidate) => text.startsWith(candidate, at) && standsAlone(text, at, at + candidate.length));
    const entryId = name && owners.get(name);
    if (entryId) counts.set(entryId, (counts.get(entryId) ?? 0) + 1);
    at += name?.length ?? 1;
  }
  return new Map(
    cardIndex.flatMap(({ entryId }) => {
      const count = counts.get(entryId);
      return count === undefined ? [] : [[entryId, count] as const];
    }),
  );
}

/** Chinese parts no words, but "Al" is not named in "Also", nor 7号楼 in 17号楼. */
function standsAlone(text: string, from: number, to: number): boolean {
  return ![from, to].some((end) => PART_OF_WORD.test(text.charAt(end - 1)) && PART_OF_WORD.test(text.charAt(end)));
}

const PART_OF_WORD = /[\p{Lu}\p{Ll}\p{Nd}]/u;
