/** Keeps the values used last, up to a total size. What was dropped is made again when it is needed. */
export function createRecentValues<Value>(maxSize: number, sizeOf: (value: Value) => number) {
  const values = new Map<string, Value>();
  let size = 0;

  const remove = (key: string): Value | undefined => {
    const value = values.get(key);
    if (value !== undefined) size -= sizeOf(value);
    values.delete(key);
    return value;
  };
  const set = (key: string, value: Value): void => {
    remove(key);
    values.set(key, value);
    size += sizeOf(value);
    for (const oldest of values.keys()) {
      if (size <= maxSize) break;
      remove(oldest);
    }
  };

  return {
    set,
    get(key: string): Value | undefined {
      const value = remove(key);
      if (value !== undefined) set(key, value);
      return value;
    },
  };
}
