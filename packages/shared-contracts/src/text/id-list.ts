/** "a、b、c、d、e 等 9 集": the first `cap` ids, and how many there are when that is not all of them. */
export function formatIdList(ids: readonly string[], cap: number, unit: string): string {
  const named = ids.slice(0, cap).join("、");
  return ids.length > cap ? `${named} 等 ${ids.length} ${unit}` : named;
}
