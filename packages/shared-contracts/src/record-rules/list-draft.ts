/** A working copy of a list of records, changed record by record. */
export interface ListDraft<Item> {
  /** The first record with `id`. */
  find(id: string): Item | undefined;
  append(item: Item): void;
  /** Puts `item` in the place of the first record with its id; without one nothing changes. */
  replace(item: Item): void;
  /** Leaves out every record with `id`. */
  remove(id: string): void;
  items(): Item[];
}

/** Every change takes constant time, so that a long batch over a long list stays quick. `items` is left as it is. */
export function draftList<Item extends { id: string }>(items: readonly Item[]): ListDraft<Item> {
  const slots = [...items];
  /** For each removed id, the length of the list at that moment: what is appended later under the same id stays. */
  const removedBelow = new Map<string, number>();
  let firstPlaces: Map<string, number> | undefined;
  /** Most batches leave most lists alone, so a list is indexed when its first change comes. */
  const placesById = () => {
    if (firstPlaces) return firstPlaces;
    firstPlaces = new Map();
    for (const [place, { id }] of slots.entries()) if (!firstPlaces.has(id)) firstPlaces.set(id, place);
    return firstPlaces;
  };

  return {
    find(id) {
      const place = placesById().get(id);
      return place === undefined ? undefined : slots[place];
    },
    append(item) {
      if (!placesById().has(item.id)) placesById().set(item.id, slots.length);
      slots.push(item);
    },
    replace(item) {
      const place = placesById().get(item.id);
      if (place !== undefined) slots[place] = item;
    },
    remove(id) {
      if (placesById().delete(id)) removedBelow.set(id, slots.length);
    },
    items: () => slots.filter(({ id }, place) => place >= (removedBelow.get(id) ?? 0)),
  };
}
