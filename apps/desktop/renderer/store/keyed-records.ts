type Keyed<Value> = Readonly<Record<string, Value>>;

/** The entries that `keep` wants. The same object when it wants all, so that no selector sees a change. */
export function filterKeyed<Value>(
  records: Record<string, Value>,
  keep: (key: string, value: Value) => boolean,
): Record<string, Value>;
export function filterKeyed<Value>(records: Keyed<Value>, keep: (key: string, value: Value) => boolean): Keyed<Value> {
  const entries = Object.entries(records);
  const kept = entries.filter(([key, value]) => keep(key, value));
  return kept.length === entries.length ? records : Object.fromEntries(kept);
}

/** The same object when `key` is not there. */
export const withoutKey = <Value>(records: Record<string, Value>, key: string): Record<string, Value> =>
  Object.hasOwn(records, key) ? filterKeyed(records, (other) => other !== key) : records;

/** Nothing in place of a value takes the entry out. */
export const withEntry = <Value>(
  records: Record<string, Value>,
  key: string,
  value: Value | null | undefined,
): Record<string, Value> =>
  value === null || value === undefined ? withoutKey(records, key) : { ...records, [key]: value };
