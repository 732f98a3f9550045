/** What a stored document holds beyond the checked one: the check drops what it does not know. */
export function findUnknownParts(stored: object, checked: object): string[] {
  const parts: string[] = [];
  const place: string[] = [];
  const compare = (before: object, after: object) => {
    // The check may turn a record into a list, but both hold the same then.
    if (Array.isArray(before) !== Array.isArray(after)) return;
    for (const key in before) {
      const value: unknown = Reflect.get(before, key);
      if (value === null || value === undefined) continue;
      const known: unknown = Reflect.get(after, key);
      if (known !== undefined && typeof value !== "object") continue;
      place.push(key);
      if (known === undefined) parts.push(place.join("."));
      else if (typeof known === "object" && known !== null) compare(value, known);
      place.pop();
    }
  };
  compare(stored, checked);
  return parts;
}
