/** `derive`, run once for each stored value. The store keeps the object of what did not change. */
export function oncePerValue<Result>(derive: (value: object) => Result): (value: object) => Result {
  const known = new WeakMap<object, { result: Result }>();
  return (value) => {
    const kept = known.get(value) ?? { result: derive(value) };
    known.set(value, kept);
    return kept.result;
  };
}
