/**
 * The window's local storage. What cannot be read counts as absent, and what cannot be written is only warned of: no
 * action of the author fails because of either. Stored values are outside input: check their shape.
 */
export const storage = {
  get(key: string): unknown {
    try {
      const stored = localStorage.getItem(key);
      return stored === null ? undefined : JSON.parse(stored);
    } catch {
      return undefined;
    }
  },

  getString(key: string, fallback: string): string {
    const stored = storage.get(key);
    return typeof stored === "string" ? stored : fallback;
  },

  set(key: string, value: unknown): void {
    try {
      localStorage.setItem(key, JSON.stringify(value));
    } catch (error) {
      console.warn(`[storage] "${key}" was not kept:`, error);
    }
  },

  remove(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch (error) {
      console.warn(`[storage] "${key}" was not removed:`, error);
    }
  },
};
