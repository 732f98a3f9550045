/** Where the text goes beyond what is read here. */
class OtherSyntax extends Error {}

/** A text that needs no quotes: it begins with a letter, and nothing in it could be a sign. */
const PLAIN_TEXT = String.raw`[^\s\p{C}\0-@[-\x60{-~][^\s\p{C}:#]*(?: [^\s\p{C}:#]+)*`;
const KEY = new RegExp(`^${PLAIN_TEXT}$`, "u");
const TEXT = new RegExp(`${PLAIN_TEXT}(?=\\n)`, "uy");
/** Signs within a word are none. */
const TEXT_WITH_SIGNS = /[^\s\p{C}\0-@[-`{-~](?:[^\s\p{C}:]|:(?=\S)| (?=[^\s#]))*(?=\n)/uy;
/** Ids and dates, but no numbers like 1e-5. */
const TEXT_FROM_DIGIT = /(?!\d+[Ee]-)\d[\dA-Za-z]*-[\w-]*(?=\n)/y;
const OTHER_VALUE = /^(?:null|true|false|yes|no|on|off|y|n)$/i;
const NUMBER = /(?:-?[1-9]\d{0,14}(?:\.\d+)?|-?0\.\d+|0)(?=\n)/y;
const WORD = /(?:null|true|false|\[\]|\{\})(?=\n)/y;
const IN_SINGLE_QUOTES = /'(?:[^'\p{C}]|'')*'(?=\n)/uy;
const IN_DOUBLE_QUOTES = /"(?:[^"\\\p{C}]|\\["\\/bfnrt]|\\u[\dA-Fa-f]{4})*"(?=\n)/uy;
const LINES_FOLLOW = "|-\n";
const CONTROL_SIGN = /[^\P{C}\n]/u;
const SPACE = 32;
const LINE_FEED = 10;
const COLON = 58;
const HASH = 35;
const DASH = 45;
const DEEPEST_LEVEL = 50;

/**
 * Reads the YAML that our own saves and most programs write, in a fifth of the library's time: the document of a long novel
 * has half a million values. Single entries in another style go to `readOther`. Nothing when the text as a whole has to.
 */
export function readPlainYaml(text: string, readOther: (entry: string) => unknown): object | undefined {
  if (!text.endsWith("\n") || text.includes("\r")) return undefined;
  const reader = createReader(text, readOther);
  try {
    return reader.readDocument();
  } catch {
    // The library finds the same fault again, if there is one, and names its place in the whole text.
    return undefined;
  }
}

/** How many spaces stand there, up to a number. */
function indentationAt(text: string, lineStart: number, most: number): number {
  let at = lineStart;
  while (at - lineStart < most && text.charCodeAt(at) === SPACE) at++;
  return at - lineStart;
}

const isLatinLetter = (sign: number): boolean => (sign | 32) >= 97 && (sign | 32) <= 122;

/** Chinese characters with their punctuation, and ASCII but for ":" and "#". */
function isUsual(sign: number): boolean {
  if (sign < 128) return sign > SPACE && sign < 127 && sign !== COLON && sign !== HASH;
  return (sign >= 0x4e00 && sign <= 0x9fff) || (sign >= 0x3001 && sign <= 0x3011) || (sign >= 0xff01 && sign <= 0xff5e);
}

function createReader(text: string, readOther: (entry: string) => unknown) {
  let at = 0;
  /** Of the line that `at` stands in; below zero behind the last one. */
  let indentation = 0;

  /** Goes to the first sign of the next line that has any. */
  const toNextLine = (lineEnd: number) => {
    let lineStart = lineEnd + 1;
    at = lineStart;
    while (at < text.length) {
      const sign = text.charCodeAt(at);
      if (sign === SPACE) at++;
      else if (sign === LINE_FEED) lineStart = ++at;
      else if (sign === HASH) lineStart = at = text.indexOf("\n", at) + 1;
      else break;
    }
    indentation = at < text.length ? at - lineStart : -1;
  };

  const match = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    if (!pattern.test(text)) return undefined;
    const start = at;
    at = pattern.lastIndex;
    return text.slice(start, at);
  };

  /** Most texts are plain and have no unusual letters; to see that takes a fraction of the time of the patterns. */
  const matchUsualText = (): string | undefined => {
    const first = text.charCodeAt(at);
    if (first < 128 ? !isLatinLetter(first) : !isUsual(first)) return undefined;
    let end = at + 1;
    let sign = text.charCodeAt(end);
    while (isUsual(sign) || (sign === SPACE && isUsual(text.charCodeAt(end + 1)))) sign = text.charCodeAt(++end);
    if (sign !== LINE_FEED) return undefined;
    const start = at;
    at = end;
    return text.slice(start, end);
  };

  /** Records of one kind have the same keys, thousands of times. */
  const knownKeys = new Set<string>();
  const readKey = (): string | undefined => {
    // Not by a search, which would go on through all lines of a list that has no keys.
    let end = at;
    let sign = text.charCodeAt(end);
    while (sign !== COLON && sign !== LINE_FEED) sign = text.charCodeAt(++end);
    if (sign === LINE_FEED) return undefined;
    const key = text.slice(at, end);
    const next = text.charCodeAt(end + 1);
    if (next !== SPACE && next !== LINE_FEED) return undefined;
    if (!knownKeys.has(key)) {
      if (!KEY.test(key) || OTHER_VALUE.test(key)) return undefined;
      knownKeys.add(key);
    }
    at = end + (next === SPACE ? 2 : 1);
    return key;
  };

  /** Nothing when the value goes beyond one line or has signs of its own. */
  const readScalar = (): { value: unknown } | undefined => {
    const plain = matchUsualText() ?? match(TEXT) ?? match(TEXT_WITH_SIGNS) ?? match(TEXT_FROM_DIGIT);
    if (plain !== undefined) {
      if (!OTHER_VALUE.test(plain)) return { value: plain };
      at -= plain.length;
    }
    const word = match(WORD);
    if (word !== undefined) return { value: JSON.parse(word) };
    const number = match(NUMBER);
    if (number !== undefined) return { value: Number(number) };
    const single = match(IN_SINGLE_QUOTES);
    if (single !== undefined) return { value: single.slice(1, -1).replaceAll("''", "'") };
    const double = match(IN_DOUBLE_QUOTES);
    return double === undefined ? undefined : { value: JSON.parse(double) };
  };

  /** An entry that begins at `start`, with all lines that are further in than its `column`. */
  const readByLibrary = (start: number, column: number): object => {
    at = start;
    do toNextLine(text.indexOf("\n", at));
    while (indentation > column);
    const end = indentation === -1 ? text.length : at - indentation;
    const value = readOther(" ".repeat(column) + text.slice(start, end));
    if (typeof value !== "object" || value === null || Object.keys(value).length !== 1) throw new OtherSyntax();
    return value;
  };

  /** A text of several lines. Nothing when it has unusual letters, or begins with a blank line. */
  const readLines = (column: number): { value: string } | undefined => {
    if (!text.startsWith(LINES_FOLLOW, at)) return undefined;
    const first = at + LINES_FOLLOW.length;
    const inside = indentationAt(text, first, Number.POSITIVE_INFINITY);
    if (inside <= column || text.charCodeAt(first + inside) === LINE_FEED) return undefined;
    const lines: string[] = [];
    let lineStart = first;
    while (lineStart < text.length) {
      const end = text.indexOf("\n", lineStart);
      const found = indentationAt(text, lineStart, inside);
      if (found < inside && lineStart + found < end) break;
      lines.push(text.slice(lineStart + found, end));
      lineStart = end + 1;
    }
    while (lines.at(-1) === "") lines.pop();
    const value = lines.join("\n");
    if (CONTROL_SIGN.test(value)) return undefined;
    at = lineStart - 1;
    return { value };
  };

  /** A value that ends with its line, or is a text of several. Nothing for any other. */
  const readValue = (column: number): { value: unknown } | undefined => {
    const scalar = readScalar() ?? readLines(column);
    if (!scalar) return undefined;
    toNextLine(at);
    return indentation > column ? undefined : scalar;
  };

  const readList = (column: number, level: number): unknown[] => {
    const list: unknown[] = [];
    while (indentation === column && text.charCodeAt(at) === DASH && text.charCodeAt(at + 1) === SPACE) {
      const start = at;
      at += 2;
      const isBlock = text.startsWith("- ", at) || readKey() !== undefined;
      if (isBlock) {
        at = start + 2;
        indentation = column + 2;
        list.push(readBlock(column + 2, level + 1));
      } else {
        const item = readValue(column);
        list.push(item ? item.value : Reflect.get(readByLibrary(start, column), 0));
      }
    }
    return list;
  };

  const readRecord = (column: number, level: number): object => {
    const record: Record<string, unknown> = {};
    while (indentation === column) {
      const start = at;
      const key = readKey();
      if (key === undefined || Object.hasOwn(record, key)) throw new OtherSyntax();
      if (text.charCodeAt(at) === LINE_FEED) {
        toNextLine(at);
        if (indentation <= column) throw new OtherSyntax();
        record[key] = readBlock(indentation, level + 1);
      } else {
        const line = readValue(column);
        record[key] = line ? line.value : Reflect.get(readByLibrary(start, column), key);
      }
    }
    return record;
  };

  const readBlock = (column: number, level: number): object => {
    if (level > DEEPEST_LEVEL) throw new OtherSyntax();
    const isList = text.charCodeAt(at) === DASH && text.charCodeAt(at + 1) === SPACE;
    const block = isList ? readList(column, level) : readRecord(column, level);
    if (indentation > column) throw new OtherSyntax();
    return block;
  };

  return {
    readDocument(): object {
      toNextLine(-1);
      if (indentation !== 0) throw new OtherSyntax();
      const document = readBlock(0, 0);
      if (at < text.length) throw new OtherSyntax();
      return document;
    },
  };
}
