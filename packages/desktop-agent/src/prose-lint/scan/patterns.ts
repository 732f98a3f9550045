const compiledPatterns = new WeakMap<object, Map<string, RegExp>>();

/**
 * Compiled once for as long as its rule lives: a scan of a whole manuscript asks for each pattern thousands of times.
 * `source` is the part of the rule that the target belongs to.
 */
export function compilePattern(source: { flags?: string }, target: string): RegExp {
  const ofSource = compiledPatterns.get(source) ?? new Map<string, RegExp>();
  compiledPatterns.set(source, ofSource);
  const pattern = ofSource.get(target) ?? new RegExp(target, ensureGlobalFlags(source.flags));
  ofSource.set(target, pattern);
  return pattern;
}

/** All matches from left to right. */
export function matchesOf(pattern: RegExp, text: string): Iterable<RegExpExecArray> {
  // Most patterns match nothing in a chapter, and `matchAll` copies the pattern before it looks.
  return text.search(pattern) === -1 ? [] : text.matchAll(pattern);
}

/** Every letter once, and all matches are wanted in any case. */
export function ensureGlobalFlags(flags = ""): string {
  return [...new Set(`${flags}g`)].join("");
}
