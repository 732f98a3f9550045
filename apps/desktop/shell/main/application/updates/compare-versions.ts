/** Positive when `a` is newer, negative when it is older. Pre-release tags do not count. */
export function compareSemver(a: string, b: string): number {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  for (let part = 0; part < Math.max(left.length, right.length); part++) {
    const difference = (left[part] ?? 0) - (right[part] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

export function isMajorBump(current: string, latest: string): boolean {
  return (numbersOf(latest)[0] ?? 0) > (numbersOf(current)[0] ?? 0);
}

/** Release tags carry a "v" that version texts do without. */
export function withoutTagPrefix(version: string): string {
  return version.trim().replace(/^v/i, "");
}

function numbersOf(version: string): number[] {
  const [release = ""] = withoutTagPrefix(version).split("-");
  return release.split(".").map((part) => Number.parseInt(part, 10) || 0);
}
