/** Replaces the first item that has the key of `item`, or appends `item`. */
export function putByKey<Item, Key>(items: readonly Item[], item: Item, keyOf: (item: Item) => Key): Item[] {
  const key = keyOf(item);
  const at = items.findIndex((candidate) => keyOf(candidate) === key);
  return at === -1 ? [...items, item] : items.with(at, item);
}

/** Leaves out the first item with `key`; without one the list comes back as it was. */
export function removeFirstByKey<Item, Key>(items: readonly Item[], key: Key, keyOf: (item: Item) => Key): Item[] {
  const at = items.findIndex((candidate) => keyOf(candidate) === key);
  return at === -1 ? [...items] : items.toSpliced(at, 1);
}

/** Leaves out every item with `key`. */
export function removeAllByKey<Item, Key>(items: readonly Item[], key: Key, keyOf: (item: Item) => Key): Item[] {
  return items.filter((candidate) => keyOf(candidate) !== key);
}

/** The items by key, in the order of each key's first item. */
export function groupByKey<Item, Key>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, [Item, ...Item[]]> {
  const groups = new Map<Key, [Item, ...Item[]]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}
