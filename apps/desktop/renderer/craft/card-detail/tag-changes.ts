/**
 * Each save of tags sends the whole list, so a change that comes before the last one is answered builds on that one.
 * `save` answers whether the list was stored.
 */
export function createTagChanges(save: (tags: string[]) => Promise<boolean>) {
  let sent: readonly string[] = [];
  let underWay = 0;

  async function change(stored: readonly string[], changed: (tags: readonly string[]) => string[] | undefined) {
    const base = underWay > 0 ? sent : stored;
    const tags = changed(base);
    if (!tags) return;
    sent = tags;
    underWay += 1;
    const isStored = await save(tags);
    underWay -= 1;
    // A later change that was built on this one sends it again.
    if (!isStored && sent === tags) sent = base;
  }
  return {
    add: (stored: readonly string[], tag: string) =>
      change(stored, (tags) => (tag === "" || tags.includes(tag) ? undefined : [...tags, tag])),
    remove: (stored: readonly string[], tag: string) =>
      change(stored, (tags) => (tags.includes(tag) ? tags.filter((other) => other !== tag) : undefined)),
  };
}
