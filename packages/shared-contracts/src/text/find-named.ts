import { numberInName } from "../chapter-files/episode-chapters";
import { groupByKey } from "../record-rules/keyed-list";
import { parseChapterHeadingNumber } from "../text-segments/heading-number";

/** Something that models speak of by its name as often as by its id. */
export interface Named {
  id: string;
  /** Title, aliases, file name. The first is shown to the model. */
  names: readonly string[];
}

export interface Finding<Thing> {
  found?: Thing;
  /** Up to five that may have been meant, where it cannot be told which. */
  nearest: Thing[];
}

const MOST_NEAREST = 5;

/** Chapters and episodes also go by their number; `things` then come in the order of the book. */
export function findNamed<Thing extends Named>(
  things: readonly Thing[],
  meant: string,
  { isNumbered = false }: { isNumbered?: boolean } = {},
): Finding<Thing> {
  const sameId = things.find(({ id }) => id === meant);
  if (sameId) return { found: sameId, nearest: [] };

  const key = nameKey(meant);
  const bearers = things.filter(({ id, names }) => [id, ...names].some((name) => nameKey(name) === key));
  const number = isNumbered ? soleNumber(meant) : undefined;
  const candidates = bearers.length > 0 || number === undefined ? bearers : thingsNumbered(things, number);
  const [only, another] = candidates;
  if (only && !another) return { found: only, nearest: [] };
  return { nearest: candidates.length > 0 ? candidates.slice(0, MOST_NEAREST) : nearestOf(things, key) };
}

/** For the model whose call is refused. */
export function notFoundText(meant: string, nearest: readonly Named[]): string {
  const listed = nearest.map(({ id, names: [name] }) => (name && name !== id ? `${name}（${id}）` : id));
  if (listed.length === 0) return `没有找到「${meant}」。请先查到它准确的名字或 id。`;
  return `没有找到唯一的「${meant}」。相近的有：${listed.join("、")}。请用括号里的 id 再试。`;
}

/** Models also write a chapter's path where its id is asked for, and put titles and names into quotes. */
export function withoutChapterPath(name: string): string {
  return name
    .trim()
    .replace(/^[《〈「『“‘"'`]+|[》〉」』”’"'`]+$/g, "")
    .replace(/^chapters\//, "")
    .replace(/\.md$/i, "");
}

const plainName = (name: string): string => withoutChapterPath(name.normalize("NFKC")).toLowerCase();

/** "第03章-雨夜" is also called "第三章 雨夜" and "第3章：雨夜". */
function nameKey(name: string): string {
  const plain = plainName(name);
  const [, numeral = "", title = ""] = /^第\s*(.{1,12}?)\s*[章回节集话篇][\s\-_:·.、]*(.*)$/s.exec(plain) ?? [];
  const number = parseChapterHeadingNumber(numeral);
  return number === null ? plain : `${number} ${title}`;
}

/** "3", "第3章" and "Chapter 3" are numbers; "第3章 雨夜" is a name, and so is "ep-3", the id of the fourth episode. */
function soleNumber(meant: string): number | undefined {
  const numeral = /^(?:第\s*(.+?)\s*[章回节集话篇]|(?:(?:chapter|episode|ch)\W*)?([0-9]+))$/.exec(plainName(meant));
  return (numeral && parseChapterHeadingNumber(numeral[1] ?? numeral[2] ?? "")) ?? undefined;
}

/** A place counts only in a book whose names have no numbers: behind a prologue, the two disagree. */
function thingsNumbered<Thing extends Named>(things: readonly Thing[], number: number): Thing[] {
  const byNumber = groupByKey(things, numberOf);
  const isCountedByPlace = byNumber.size === 1 && byNumber.has(undefined);
  return isCountedByPlace ? things.slice(number - 1, number) : (byNumber.get(number) ?? []);
}

function numberOf({ id, names }: Named): number | undefined {
  for (const name of [id, ...names]) {
    const number = numberInName(withoutChapterPath(name));
    if (number !== null) return number;
  }
  return undefined;
}

/** Those that share most of their characters with the name. */
function nearestOf<Thing extends Named>(things: readonly Thing[], key: string): Thing[] {
  const asked = new Set(key);
  const likeness = ({ id, names }: Named) => {
    const shares = [id, ...names].map((name) => {
      const own = new Set(nameKey(name));
      return [...own].filter((character) => asked.has(character)).length / Math.max(own.size, asked.size);
    });
    return Math.max(...shares);
  };
  return things
    .map((thing) => ({ thing, share: likeness(thing) }))
    .filter(({ share }) => share > 0)
    .sort((one, other) => other.share - one.share)
    .slice(0, MOST_NEAREST)
    .map(({ thing }) => thing);
}
