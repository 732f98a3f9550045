/**
 * The text format of the small configuration files: one key and one scalar a line. It looks like YAML and is not:
 * indentation, lists and trailing comments mean nothing here. Callers write nesting as dotted keys.
 */

export type FlatScalar = null | boolean | number | string;

/** A text that is written in double quotes even where it could stand bare. */
export class FlatQuoted {
  constructor(readonly text: string) {}
}

export function flatQuoted(value: string): FlatQuoted {
  return new FlatQuoted(value);
}

/** The text in the form that reads back as this very text, also where it spells a number, a boolean or null. */
export function flatText(value: string): string | FlatQuoted {
  return parseScalar(value) === value ? value : flatQuoted(value);
}

/** The file's entries in order. A repeated key keeps its first place and takes its last value. Never fails. */
export function parseFlatYaml(text: string): Map<string, FlatScalar> {
  const entries = new Map<string, FlatScalar>();
  for (const line of text.split("\n").map((raw) => raw.trim())) {
    const colon = line.indexOf(":");
    if (line.startsWith("#") || colon === -1) continue;
    const key = line.slice(0, colon).trim();
    if (key) entries.set(key, parseScalar(line.slice(colon + 1).trim()));
  }
  return entries;
}

const PLAIN_DECIMAL = /^-?(0|[1-9]\d*)(\.\d+)?([eE][+-]?\d+)?$/;

/** The scalar of one trimmed value. Never fails. */
export function parseScalar(value: string): FlatScalar {
  if (value === "" || value === "null") return null;
  if (value === "true" || value === "false") return value === "true";
  if (isWrappedIn(value, '"')) return readDoubleQuoted(value);
  if (isWrappedIn(value, "'")) return value.slice(1, -1).replaceAll('\\"', '"').replaceAll("\\'", "'");
  // Only a number that prints back the same is one: 1.50, 007 and 1e3 are texts that somebody typed.
  return PLAIN_DECIMAL.test(value) && String(Number(value)) === value ? Number(value) : value;
}

/** One line an entry, in order; an empty configuration gives a single line feed. */
export function stringifyFlatYaml(config: Iterable<readonly [string, FlatScalar | FlatQuoted]>): string {
  return `${Array.from(config, ([key, value]) => `${key}: ${formatScalar(value)}`).join("\n")}\n`;
}

export function formatScalar(value: FlatScalar | FlatQuoted): string {
  if (value instanceof FlatQuoted) return JSON.stringify(value.text);
  if (typeof value !== "string") return Object.is(value, -0) ? "0" : String(value);
  return /^[A-Za-z0-9_./:@+-]+$/.test(value) ? value : JSON.stringify(value);
}

function isWrappedIn(value: string, quote: string): boolean {
  return value.length >= 2 && value.startsWith(quote) && value.endsWith(quote);
}

function readDoubleQuoted(value: string): string {
  try {
    return String(JSON.parse(value));
  } catch {
    return value.slice(1, -1);
  }
}
