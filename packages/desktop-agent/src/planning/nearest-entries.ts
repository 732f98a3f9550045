/** In characters, for the entries of one field. */
export const ENTRIES_MAX_CHARS = 18_000;

/** Whole entries in their order, as many as there is room for: those around the first one that is ahead, or the last ones. */
export function nearestEntries<Entry>(
  entries: readonly Entry[],
  isAhead: (entry: Entry) => boolean = () => false,
  room = ENTRIES_MAX_CHARS,
): Entry[] {
  const ahead = entries.findIndex(isAhead);
  const center = ahead === -1 ? entries.length : ahead;
  const byDistance = entries
    .map((entry, at) => ({ entry, at }))
    .sort((one, other) => Math.abs(one.at - center) - Math.abs(other.at - center));
  let left = room;
  const omitted = byDistance.findIndex(({ entry }) => {
    left -= JSON.stringify(entry).length + 1;
    return left < 0;
  });
  const kept = omitted === -1 ? byDistance : byDistance.slice(0, omitted);
  return kept.sort((one, other) => one.at - other.at).map(({ entry }) => entry);
}
