import { type ChangedLines, changedLines } from "./changed-lines";

type ReadsSame = (text: string, other: string) => boolean;

/**
 * An editor writes a text in its own way: other marks for a list, other line ends. Given the file's text, how the editor
 * writes it back unedited, and what it writes now, this is the file's text with nothing but the author's changes in it.
 * `readsSame` can refuse a result: marks of two kinds side by side may mean something else than either alone.
 */
export function keepUntouched(
  source: string,
  unedited: string,
  edited: string,
  readsSame: ReadsSame = () => true,
): string {
  if (edited === unedited) return source;
  const [file, before, after] = [source, unedited, edited].map(readLines) as [Lines, Lines, Lines];
  const rewritten = changedLines(before.texts, file.texts);
  const edits = changedLines(before.texts, after.texts);
  const write = (mayTouch: MayTouch) =>
    writeLines(mergeLines(file, after, stretchesOf(rewritten, edits, mayTouch)), mostReturns(file));

  const closest = write((from, to) => from >= to);
  if (rewritten.length === 0 || readsSame(closest, edited)) return closest;
  // The items of one list belong together, also where blank lines part them.
  const isBlank = (from: number, to: number) => before.texts.slice(from, to).every((line) => line.trim() === "");
  const byBlocks = write((from, to) => from > to && !isBlank(to, from));
  return readsSame(byBlocks, edited) ? byBlocks : writeLines(after, mostReturns(file));
}

interface Lines {
  texts: string[];
  /** Whether the line ends with a carriage return too; undefined where any end will do. */
  returns: (true | undefined)[];
}

function readLines(text: string): Lines {
  const texts = text.split("\n");
  if (!text.includes("\r\n")) return { texts, returns: [] };
  const returns = texts.map((line, at) => (at < texts.length - 1 && line.endsWith("\r")) || undefined);
  return { texts: texts.map((line, at) => (returns[at] ? line.slice(0, -1) : line)), returns };
}

const mostReturns = ({ texts, returns }: Lines): boolean => returns.filter(Boolean).length * 2 >= texts.length;

function writeLines({ texts, returns }: Lines, usually: boolean): string {
  if (!usually && !returns.includes(true)) return texts.join("\n");
  const last = texts.length - 1;
  return texts.map((text, at) => (at === last ? text : `${text}${(returns[at] ?? usually) ? "\r" : ""}\n`)).join("");
}

/** Lines of the unedited writing, and by how many the file and the edited writing have more in their place. */
interface Stretch {
  from: number;
  to: number;
  moreInFile: number;
  moreInEdited: number;
  isEdited: boolean;
}

/** Whether a stretch that begins at `from` stands apart from one that ends at `to`. */
type MayTouch = (from: number, to: number) => boolean;

function stretchesOf(
  rewritten: readonly ChangedLines[],
  edits: readonly ChangedLines[],
  standsApart: MayTouch,
): Stretch[] {
  const growth = ({ from, to, otherFrom, otherTo }: ChangedLines) => otherTo - otherFrom - (to - from);
  const all = [
    ...rewritten.map((at) => ({ ...at, moreInFile: growth(at), moreInEdited: 0, isEdited: false })),
    ...edits.map((at) => ({ ...at, moreInFile: 0, moreInEdited: growth(at), isEdited: true })),
  ].sort((a, b) => a.from - b.from || a.to - b.to);
  const stretches: Stretch[] = [];
  for (const { from, to, moreInFile, moreInEdited, isEdited } of all) {
    const last = stretches.at(-1);
    if (!last || standsApart(from, last.to)) {
      stretches.push({ from, to, moreInFile, moreInEdited, isEdited });
      continue;
    }
    last.to = Math.max(last.to, to);
    last.moreInFile += moreInFile;
    last.moreInEdited += moreInEdited;
    last.isEdited ||= isEdited;
  }
  return stretches;
}

function mergeLines(file: Lines, edited: Lines, stretches: readonly Stretch[]): Lines {
  const merged: Lines = { texts: [], returns: [] };
  const take = ({ texts, returns }: Lines, from: number, to: number) => {
    for (let at = from; at < to; at++) {
      merged.texts.push(texts[at] ?? "");
      merged.returns.push(returns[at]);
    }
  };
  let at = 0;
  let inFile = 0;
  let inEdited = 0;
  for (const { from, to, moreInFile, moreInEdited, isEdited } of stretches) {
    take(file, at + inFile, from + inFile);
    if (isEdited) take(edited, from + inEdited, to + inEdited + moreInEdited);
    else take(file, from + inFile, to + inFile + moreInFile);
    at = to;
    inFile += moreInFile;
    inEdited += moreInEdited;
  }
  take(file, at + inFile, file.texts.length);
  return merged;
}
