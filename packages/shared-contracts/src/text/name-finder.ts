/** Which of the names a text holds. With `from` and `to`, only those that begin there; they may end behind it. */
export type FindNames = (text: string, from?: number, to?: number) => Set<string>;

/** For thousands of names at once: the text is gone through a single time, however many there are. */
export function createNameFinder(names: Iterable<string>): FindNames {
  /** By the first character, then by the second, which names of a single character do not have. */
  const byBeginning = new Map<number, Map<number, string[]>>();
  const begins = new Uint8Array(0x10000);
  for (const name of new Set(names)) {
    if (name === "") continue;
    const [first, second] = [name.charCodeAt(0), name.charCodeAt(1)];
    begins[first] = 1;
    const bySecond = byBeginning.get(first) ?? new Map<number, string[]>();
    byBeginning.set(first, bySecond.set(second, [...(bySecond.get(second) ?? []), name]));
  }
  return (text, from = 0, to = text.length) => {
    const found = new Set<string>();
    for (let at = from; at < to; at++) {
      const first = text.charCodeAt(at);
      if (begins[first] !== 1) continue;
      const bySecond = byBeginning.get(first);
      for (const name of bySecond?.get(Number.NaN) ?? []) found.add(name);
      for (const name of bySecond?.get(text.charCodeAt(at + 1)) ?? []) if (text.startsWith(name, at)) found.add(name);
    }
    return found;
  };
}
