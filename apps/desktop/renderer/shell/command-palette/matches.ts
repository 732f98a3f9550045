import { fuzzyMatch } from "./fuzzy-match";

/** Those whose text holds the query, closest first; equally close ones keep their order. All for an empty query. */
export function matchesOf<Item>(query: string, items: readonly Item[], textOf: (item: Item) => string): Item[] {
  return items
    .map((item) => ({ item, score: fuzzyMatch(query, textOf(item)) }))
    .filter(({ score }) => score >= 0)
    .sort((a, b) => a.score - b.score)
    .map(({ item }) => item);
}
