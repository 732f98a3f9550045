import { applyEdits, editsBetween, isRecord, type ValueEdit, valuesAlong } from "@tessary/shared-contracts";
import { readYaml } from "./yaml-text";

/** No plan is nested this deep, and each level of a damaged text is read once more. */
const MOST_LEVELS = 40;

/** A line that begins a field, up to its colon. */
const FIELD = /^\s*(?:"(?:[^"\\]|\\.)*"|'(?:[^']|'')*'|(?!-\s)[^\s"'#].*?):(?=\s|$)/;
const ENTRY = /^\s*-(?=\s|$)/;

/** All that can still be read of a damaged document. Only values that are broken themselves are left out. */
export function salvageYaml(text: string): Record<string, unknown> | undefined {
  // A disk that fails leaves zero bytes behind. A line of nothing else goes as a whole: in a text it would be an empty one.
  const readable = text.replace(/^[^\P{Cc}\t\n\r]+\r?\n/gmu, "").replace(/^\uFEFF|[^\P{Cc}\t\n\r]/gu, "");
  const { first, second } = sidesOfMerge(readable.split(/(?<=\n)/));
  const value = salvageBlock(first, MOST_LEVELS);
  if (!isRecord(value)) return undefined;
  const other = second && tryToRead(second);
  return isRecord(other) ? withAdditions(value, other) : value;
}

/** Whether a merge has left conflicts in the text, for the author to decide. */
export const hasMergeConflict = (text: string): boolean =>
  [/^<{7}\s/m, /^={7}\s/m, /^>{7}\s/m].every((mark) => mark.test(text));

/** Both versions of a text in which a merge has left conflicts. A lone mark takes nothing else with it. */
function sidesOfMerge(lines: readonly string[]): { first: string[]; second?: string[] } {
  const marks = [...lines.keys()].filter((at) => /^(?:<{7}|\|{7}|={7}|>{7})(?:\s|$)/.test(lines[at] ?? ""));
  const notInFirst = new Set(marks);
  const notInSecond = new Set(marks);
  const signs = marks.map((at) => lines[at]?.[0]).join("");
  for (const { 0: conflict, index } of signs.matchAll(/<\|?=>/g)) {
    const [start = 0, firstEnd = 0] = marks.slice(index);
    const [middle = 0, end = 0] = marks.slice(index + conflict.length - 2);
    for (let at = firstEnd; at < end; at++) notInFirst.add(at);
    for (let at = start; at < middle; at++) notInSecond.add(at);
  }
  const without = (leftOut: ReadonlySet<number>) => lines.filter((_, at) => !leftOut.has(at));
  return { first: without(notInFirst), second: signs.includes("<") ? without(notInSecond) : undefined };
}

/** What both sides have written differently stays as the first has it. */
function withAdditions(first: Record<string, unknown>, second: unknown): Record<string, unknown> {
  const isAddition = ({ path, value, behind }: ValueEdit) =>
    value !== undefined && (behind !== undefined || valuesAlong(path, first).length <= path.length);
  return applyEdits(first, editsBetween(first, second).filter(isAddition)).value as Record<string, unknown>;
}

/** Reads the lines as a whole or, where that fails, each field or entry alone. Nothing when there is none. */
function salvageBlock(lines: readonly string[], levels: number): unknown {
  const whole = tryToRead(lines);
  if (whole !== undefined || levels === 0) return whole;
  const pieces = cutApart(lines);
  if (ENTRY.test(pieces[0]?.[0] ?? "")) return pieces.flatMap((piece) => salvageEntry(piece, levels));
  const fields = new Map<string, unknown>();
  for (const piece of pieces) {
    for (const [name, value] of Object.entries(salvageField(piece, levels))) {
      if (!fields.has(name)) fields.set(name, value);
    }
  }
  return fields.size > 0 ? Object.fromEntries(fields) : undefined;
}

function salvageEntry([first = "", ...others]: readonly string[], levels: number): unknown[] {
  const value = salvageBlock([first.replace("-", " "), ...others], levels - 1);
  return value === undefined ? [] : [value];
}

function salvageField(lines: readonly string[], levels: number): object {
  const [first = "", ...others] = lines;
  const [start = ""] = FIELD.exec(first) ?? [];
  const written = first.slice(start.length).trim();
  const value = written === "" ? salvageBlock(others, levels - 1) : salvageValue(lines, start, written);
  const named = tryToRead([start, " null\n"]);
  return value !== undefined && isRecord(named) ? { [Object.keys(named)[0] ?? ""]: value } : {};
}

/** Of a value that begins beside its name. */
function salvageValue(lines: readonly string[], start: string, written: string): unknown {
  const words = written.replace(/^["']/, "");
  // It may be whole, and only what stands below it astray; or nothing is wrong with it but an open quote.
  const attempts = new Set([lines.join(""), lines[0] ?? "", ...(words ? [`${start} ${words}\n`] : [])]);
  for (const attempt of attempts) {
    const field = tryToRead([attempt]);
    if (isRecord(field)) return Object.values(field)[0];
  }
  // Words stay what they are, also with a colon among them.
  return words === "" || /^[[{]/.test(words) ? undefined : words;
}

function tryToRead(lines: readonly string[]): unknown {
  try {
    return readYaml(lines.join(""));
  } catch {
    return undefined;
  }
}

/** Cuts before each of the least indented fields or entries. What cannot belong to the piece it stands in is left out. */
function cutApart(lines: readonly string[]): string[][] {
  const starts = startsOf(lines);
  const least = starts.reduce((column, start) => Math.min(column, start.column), Number.POSITIVE_INFINITY);
  const outer = starts.filter(({ column }) => column === least);
  const isList = outer[0]?.isEntry ?? false;
  const cuts = outer.filter(({ isEntry }) => isEntry === isList).map(({ at }) => at);
  const belongs = (line: string) => {
    const column = line.search(/\S/);
    // The entries of a field need not be indented.
    return column === -1 || column > least || (column === least && !isList && ENTRY.test(line));
  };
  return cuts.map((start, number) => {
    const [first = "", ...others] = lines.slice(start, cuts[number + 1]);
    return [first, ...others.filter(belongs)];
  });
}

interface Start {
  at: number;
  column: number;
  isEntry: boolean;
  /** Nothing further in can follow it. */
  isClosed: boolean;
}

function startsOf(lines: readonly string[]): Start[] {
  const starts = lines.flatMap((line, at): Start[] => {
    const isEntry = ENTRY.test(line);
    const [start] = (isEntry ? ENTRY : FIELD).exec(line) ?? [];
    if (start === undefined) return [];
    const rest = line.slice(start.length);
    const isClosed = isEntry ? /\S/.test(rest) && !FIELD.test(rest) && !ENTRY.test(rest) : /^\s*[^\s|>]/.test(rest);
    return [{ at, column: line.search(/\S/), isEntry, isClosed }];
  });
  // Stray words can look like a field. They stand further out than the lines around them, which belong together.
  return starts.filter(({ column, isClosed }, number) => {
    const before = starts[number - 1]?.column ?? 0;
    const after = starts[number + 1]?.column ?? 0;
    return !(isClosed && column < after && after <= before);
  });
}
