const SEARCH_RESULT_TTL_MS = 10 * 60_000;
const SEARCH_RESULT_CACHE_CAPACITY = 50;

export interface RecentResults<Result> {
  get(key: string): Result | undefined;
  set(key: string, result: Result): void;
}

/** Keeps the results used last for a while. Using one does not make it younger. */
export function createRecentResults<Result>(
  ttlMs = SEARCH_RESULT_TTL_MS,
  capacity = SEARCH_RESULT_CACHE_CAPACITY,
  now: () => number = Date.now,
): RecentResults<Result> {
  /** The one used last stands at the end. */
  const entries = new Map<string, { result: Result; expiresAt: number }>();
  return {
    get(key) {
      const entry = entries.get(key);
      if (!entry) return undefined;
      entries.delete(key);
      if (now() >= entry.expiresAt) return undefined;
      entries.set(key, entry);
      return entry.result;
    },
    set(key, result) {
      entries.delete(key);
      entries.set(key, { result, expiresAt: now() + ttlMs });
      const [oldest] = entries.keys();
      if (entries.size > capacity && oldest !== undefined) entries.delete(oldest);
    },
  };
}
