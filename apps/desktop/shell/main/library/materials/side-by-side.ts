const SIDE_BY_SIDE = 3;

/** Does the work for all items, a few at once: a heavy book, or one that a model works on, does not hold up the others. */
export async function sideBySide<Item>(items: readonly Item[], work: (item: Item) => Promise<void>): Promise<void> {
  const waiting = items.values();
  const takeTurns = async () => {
    for (const item of waiting) await work(item);
  };
  await Promise.all(Array.from({ length: SIDE_BY_SIDE }, takeTurns));
}
