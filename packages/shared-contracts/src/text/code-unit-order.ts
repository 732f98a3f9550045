/** Sorts texts the same way on every machine: by code units, with no locale having a say. */
export function compareCodeUnits(a: string, b: string): -1 | 0 | 1 {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
