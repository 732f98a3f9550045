/** At most so many of the items, evenly apart from the first to the last. */
export function spreadEvenly<Item>(items: readonly Item[], count: number): Item[] {
  if (items.length <= count) return [...items];
  const step = (items.length - 1) / Math.max(1, count - 1);
  const places = new Set(Array.from({ length: count }, (_, at) => Math.round(at * step)));
  return [...places].flatMap((place) => items.slice(place, place + 1));
}
