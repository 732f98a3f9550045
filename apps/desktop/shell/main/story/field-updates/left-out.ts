const MOST_NAMED = 20;

/** Lists are replaced whole, and a model that wants to add to one may send the new item alone. */
export function noteOfLeftOut<Item>(
  stored: readonly Item[] = [],
  next: readonly Item[] = [],
  { keyOf = String, nameOf = keyOf }: { keyOf?(item: Item): string; nameOf?(item: Item): string } = {},
): string {
  const kept = new Set(next.map(keyOf));
  const missing = stored.filter((item) => !kept.has(keyOf(item))).map((item) => `「${nameOf(item)}」`);
  if (missing.length === 0) return "";
  const more = missing.length > MOST_NAMED ? `等 ${missing.length} 项` : "";
  return `\n注意：原有的${missing.slice(0, MOST_NAMED).join("")}${more}不在新的列表里。若不是有意删去，把它们照原样带上，整份重发。`;
}
