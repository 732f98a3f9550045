/**
 * Keeps both text threads at work. Whoever else needs one gets it between two items. The outcomes stand in the order of
 * the items.
 */
export async function onBothThreads<Item, Outcome>(
  items: readonly Item[],
  work: (item: Item) => Promise<Outcome>,
): Promise<Outcome[]> {
  const outcomes: Outcome[] = [];
  const waiting = items.entries();
  const workThemOff = async () => {
    for (const [place, item] of waiting) outcomes[place] = await work(item);
  };
  await Promise.all([workThemOff(), workThemOff()]);
  return outcomes;
}
