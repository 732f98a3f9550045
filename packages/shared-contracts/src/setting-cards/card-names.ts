import { isFilledText, recordsIn } from "../text/record";

/** By id, of the cards as a project stores them. */
export function cardNames(cards: unknown): ReadonlyMap<string, string> {
  return new Map(
    recordsIn(cards).flatMap(({ id, name }): [string, string][] =>
      isFilledText(id) && isFilledText(name) ? [[id, name]] : [],
    ),
  );
}
