const sources = new Set<() => readonly string[]>();

/**
 * For work that no save can take over, such as the corrections of a draft that is not accepted yet. `name` names what would
 * be lost with the window, and the author is asked about it. Returns what removes it again.
 */
export function registerUnsavedWork(name: () => readonly string[]): () => void {
  sources.add(name);
  return () => {
    sources.delete(name);
  };
}

export const unsavedWork = (): string[] => [...sources].flatMap((name) => name());
