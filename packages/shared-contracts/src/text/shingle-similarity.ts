const SHINGLE_UNITS = 5;

/** All runs of five characters, white space left out. Whoever compares a text with many builds them once. */
export function shinglesOf(text: string): ReadonlySet<string> {
  const dense = text.replace(/\s+/g, "");
  const shingles = new Set<string>();
  for (let end = SHINGLE_UNITS; end <= dense.length; end++) shingles.add(dense.slice(end - SHINGLE_UNITS, end));
  return shingles;
}

/** The shared part of all runs, from 0 to 1. */
export function shingleOverlap(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  if (one.size === 0 || other.size === 0) return 0;
  const [smaller, larger] = one.size < other.size ? [one, other] : [other, one];
  let shared = 0;
  for (const shingle of smaller) if (larger.has(shingle)) shared++;
  return shared / (one.size + other.size - shared);
}

export const shingleSimilarity = (one: string, other: string): number =>
  shingleOverlap(shinglesOf(one), shinglesOf(other));
