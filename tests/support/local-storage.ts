/** Gives a test outside a browser the window's local storage. What is stored stays until `localStorage.clear()`. */
export function installLocalStorage(): void {
  const stored = new Map<string, string>();
  const localStorage: Storage = {
    get length() {
      return stored.size;
    },
    key: (index) => [...stored.keys()][index] ?? null,
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, value) => void stored.set(key, String(value)),
    removeItem: (key) => void stored.delete(key),
    clear: () => stored.clear(),
  };
  Object.defineProperty(globalThis, "localStorage", { value: localStorage, configurable: true });
}
