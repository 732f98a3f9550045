import { join } from "node:path";
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import {
  type Chapter,
  chaptersByEpisode,
  type DiskChapter,
  groupByKey,
  type ProjectDocument,
  readHeading,
  readHeadingWithoutGap,
} from "@tessary/shared-contracts";
import { lastSavedText } from "../local-history/local-history";
import { factsOf, type TextFacts } from "./text-facts";

/**
 * The new names of chapters by their former ones. A chapter is known by its heading and length. Where two texts have the
 * same, or one was edited as well, its place between those that were found tells which it is. A folder that is numbered
 * anew has most of its names afterwards too, for other texts. Programs that copy a file and delete it later leave one that
 * is registered by then, with nothing noted of it.
 */
export function findNewIds(
  projectDir: string,
  document: ProjectDocument,
  onDisk: readonly DiskChapter[],
): Map<string, string> {
  const registered = (document.novel?.chapters ?? []).toSorted((one, other) => byNumber.compare(one.id, other.id));
  const files = new Map(onDisk.map((file) => [file.id, file]));
  const noted = new Set(chaptersByEpisode(document).values());
  for (const { id, summary } of registered) if (summary) noted.add(id);
  const found = new Map(onDisk.flatMap(({ id, isUnread }) => (isUnread ? [[id, id]] : [])));
  const taken = new Set(found.values());

  const written = onDisk
    .filter(({ wordCount }) => wordCount)
    .map((file) => ({ id: file.id, looks: looksOf(file) }))
    .sort((one, other) => byNumber.compare(one.id, other.id));
  const filesByTitle = groupByKey(written, ({ looks }) => looks.title);
  const knownByLength: string[] = [];
  const match = (id: string, file: SeenChapter) => {
    const isCopied = files.has(id) && isNamedAsCopyOf(id, file.id);
    const newId = isCopied ? id : file.id;
    found.set(id, newId);
    taken.add(newId);
    const { title, isFileName } = file.looks;
    const hasOwnHeading = title !== "" && !isFileName && filesByTitle.get(title)?.length === 1;
    const isNewName = !files.has(id) && !noted.has(newId);
    if (id !== newId && !hasOwnHeading && !isNewName) knownByLength.push(id);
  };

  const former = registered
    .filter(({ id }) => noted.has(id) || !files.has(id))
    .map((chapter) => ({ id: chapter.id, looks: looksBefore(projectDir, chapter, files.get(chapter.id)) }));
  const looksById = new Map(former.map(({ id, looks }) => [id, looks.map(keyWithTitle)]));
  const matchSame = (id: string, file: SeenChapter) => {
    if (!taken.has(file.id) && looksById.get(id)?.includes(keyWithTitle(file.looks))) match(id, file);
  };
  const matchOnlyOnes = (keyOf: (looks: Looks) => string) => {
    const left = written.filter(({ id }) => !taken.has(id));
    const filesByLooks = groupByKey(left, (file) => keyOf(file.looks));
    const missing = former.filter(({ id }) => !found.has(id));
    const seen = missing.flatMap(({ id, looks }) => [...new Set(looks.map(keyOf))].map((key) => ({ id, key })));
    for (const [key, [chapter, another]] of groupByKey(seen, (one) => one.key)) {
      const [file, anotherFile] = filesByLooks.get(key) ?? [];
      if (file && !anotherFile && !another && !found.has(chapter.id)) match(chapter.id, file);
    }
  };
  const ids = registered.map(({ id }) => id);
  for (const keyOf of [keyWithTitle, keyOfLength]) {
    // Each that is found leaves fewer that look the same.
    for (let known = -1; known < found.size; ) {
      known = found.size;
      findBeside(ids, written, found, matchSame);
      findBeside(ids.toReversed(), written.toReversed(), found, matchSame);
      matchOnlyOnes(keyOf);
    }
  }
  // Where many texts were edited at once, some have the former length of another by chance.
  const changed = registered.filter(({ id }) => found.get(id) !== id).length;
  if (knownByLength.length * 3 <= changed) for (const id of knownByLength) found.delete(id);
  findByPlace(ids, [...files.keys()].sort(byNumber.compare), found);
  return new Map([...found].filter(([id, newId]) => id !== newId));
}

/**
 * Programs for synchronising put another text in a chapter's place and leave the former one beside it, such as in
 * "001 (conflicted copy).md". The notes belong to the chapter.
 */
const isNamedAsCopyOf = (id: string, other: string): boolean =>
  other.startsWith(id) && /^[^\p{L}\p{N}]/u.test(other.slice(id.length));

const byNumber = new Intl.Collator("zh", { numeric: true });

/** Of several that look the same, each still follows the one that it followed before. `match` adds it where it does. */
function findBeside(
  ids: readonly string[],
  files: readonly SeenChapter[],
  found: ReadonlyMap<string, string>,
  match: (id: string, file: SeenChapter) => void,
): void {
  const places = new Map(files.map(({ id }, place) => [id, place]));
  let place: number | undefined = -1;
  for (const id of ids) {
    const next: SeenChapter | undefined = place === undefined ? undefined : files[place + 1];
    if (next && !found.has(id)) match(id, next);
    place = places.get(found.get(id) ?? "");
  }
}

/** Adds the chapters between two that were found, where as many files lie between those, and one of the two has moved. */
function findByPlace(ids: readonly string[], files: readonly string[], found: Map<string, string>): void {
  const places = new Map(files.map((id, place) => [id, place]));
  const taken = new Set(found.values());
  let waiting: string[] = [];
  let last = { place: -1, hasMoved: false };
  const reach = (place: number, hasMoved: boolean) => {
    const between = files.slice(last.place + 1, Math.max(place, 0));
    const isSameGap = between.length === waiting.length && !between.some((id) => taken.has(id));
    if (isSameGap && (hasMoved || last.hasMoved)) waiting.forEach((id, at) => void found.set(id, between[at] ?? id));
    waiting = [];
    last = { place, hasMoved };
  };
  for (const id of ids) {
    const newId = found.get(id);
    if (newId === undefined) waiting.push(id);
    else reach(places.get(newId) ?? -1, newId !== id);
  }
  reach(files.length, false);
}

/** As the document has it, and as the author saved it last: the document follows later. */
function looksBefore(projectDir: string, { id, title, sections: [section] }: Chapter, file?: DiskChapter): Looks[] {
  // The document may call it by another title than its file.
  if (file && file.wordCount === section?.word_count) return [looksOf(file)];
  const saved = lastSavedText(projectDir, join(projectDir, section?.content_file ?? ""));
  const facts: Partial<TextFacts> = saved ? factsOf(decodeFileToUtf8(saved)) : {};
  return [
    looksOf({ id, title, wordCount: section?.word_count }),
    looksOf({ id, title: facts.title ?? id, wordCount: facts.wordCount }),
  ];
}

/** Both without the number in its heading, which changes with its place. */
interface Looks {
  length: number;
  /** Empty where the file's name is all there is. */
  title: string;
  isFileName: boolean;
}

interface SeenChapter {
  id: string;
  looks: Looks;
}

function looksOf({ id, title, wordCount = 0 }: Pick<DiskChapter, "id" | "title" | "wordCount">): Looks {
  const heading = readHeading(title) ?? readHeadingWithoutGap(title);
  const isNumbered = heading !== undefined && heading.number !== null;
  const ownTitle = isNumbered ? (heading.title ?? "") : title;
  const isFileName = title === id;
  const length = wordCount - lengthOf(title) + lengthOf(ownTitle);
  return { length, title: isFileName && !isNumbered ? "" : ownTitle, isFileName };
}

const keyWithTitle = ({ length, title }: Looks): string => `${length} ${title}`;
/** For a file that also got another title. */
const keyOfLength = ({ length, title, isFileName }: Looks): string => `${length} ${isFileName ? "" : title}`;

/** As words are counted. */
const lengthOf = (text: string): number => text.replace(/\s+/g, "").length;
