import { join } from "node:path";
import { decodeFileToUtf8 } from "@tessary/desktop-agent";
import {
  type Chapter,
  chaptersByEpisode,
  type DiskChapter,
  groupByKey,
  type ProjectDocument,
  withRenamedChapters,
} from "@tessary/shared-contracts";
import { lastSavedText } from "../local-history/local-history";
import { nextVersion } from "../project-document/new-document";
import { withProjectLock } from "../project-document/project-lock";
import type { ChapterDocuments } from "./chapter-records";
import { readChapters } from "./read-chapters";
import { factsOf, type KnownTexts, type TextFacts } from "./text-facts";

/**
 * Chapters whose files another program has renamed keep all that is noted of them. Without it, such a chapter would lose
 * its plan, and could even get that of another one by the number in its new name. Answers whether there were any.
 */
export async function followRenamedChapters(
  documents: ChapterDocuments,
  texts: KnownTexts,
  projectDir: string,
): Promise<boolean> {
  const onDisk = await readChapters(texts, projectDir);
  await documents.readAhead(projectDir);
  return withProjectLock(projectDir, () => {
    const document = documents.loadProject(projectDir);
    const renamed = document && withRenamedChapters(document, findNewIds(projectDir, document, onDisk));
    if (renamed) documents.saveProject(projectDir, nextVersion(renamed));
    return renamed !== undefined;
  });
}

/**
 * A chapter is known by its heading and length. Where two texts have the same, or one was edited as well, its place between
 * those that were found tells which it is. A folder that is numbered anew has most of its names afterwards too, for other
 * texts. Programs that copy a file and delete it later leave one that is registered by then, with nothing noted of it.
 */
function findNewIds(
  projectDir: string,
  document: ProjectDocument,
  onDisk: readonly DiskChapter[],
): Map<string, string> {
  const registered = document.novel?.chapters ?? [];
  const files = new Map(onDisk.map((file) => [file.id, file]));
  const noted = new Set(chaptersByEpisode(document).values());
  for (const { id, summary } of registered) if (summary) noted.add(id);
  const found = new Map(onDisk.flatMap(({ id, isUnread }) => (isUnread ? [[id, id]] : [])));

  const filesByLooks = groupByKey(
    onDisk.filter(({ wordCount }) => wordCount),
    ({ id, title, wordCount }) => looksOf(id, title, wordCount),
  );
  const formerLooks = groupByKey(
    registered
      .filter(({ id }) => noted.has(id) || !files.has(id))
      .flatMap((chapter) =>
        looksBefore(projectDir, chapter, files.get(chapter.id)).map((looks) => ({ looks, id: chapter.id })),
      ),
    ({ looks }) => looks,
  );
  const filesByTitle = groupByKey(onDisk, ({ id, title }) => (title === id ? "" : title));
  const knownByLength: string[] = [];
  for (const [looks, [former, anotherFormer]] of formerLooks) {
    const [file, anotherFile] = filesByLooks.get(looks) ?? [];
    if (!file || anotherFile || anotherFormer || found.get(former.id) === former.id) continue;
    if (files.has(former.id) && isNamedAsCopyOf(former.id, file.id)) {
      found.set(former.id, former.id);
      continue;
    }
    found.set(former.id, file.id);
    const hasOwnHeading = filesByTitle.get(file.title)?.length === 1;
    const isNewName = !files.has(former.id) && !noted.has(file.id);
    if (former.id !== file.id && !hasOwnHeading && !isNewName) knownByLength.push(former.id);
  }
  // Where many texts were edited at once, some have the former length of another by chance.
  const changed = registered.filter(({ id }) => found.get(id) !== id).length;
  if (knownByLength.length * 3 <= changed) for (const id of knownByLength) found.delete(id);
  findByPlace(registered.map(({ id }) => id).sort(byNumber.compare), [...files.keys()].sort(byNumber.compare), found);
  return new Map([...found].filter(([id, newId]) => id !== newId));
}

/**
 * Programs for synchronising put another text in a chapter's place and leave the former one beside it, such as in
 * "001 (conflicted copy).md". The notes belong to the chapter.
 */
const isNamedAsCopyOf = (id: string, other: string): boolean =>
  other.startsWith(id) && /^[^\p{L}\p{N}]/u.test(other.slice(id.length));

const byNumber = new Intl.Collator("zh", { numeric: true });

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
function looksBefore(projectDir: string, { id, title, sections: [section] }: Chapter, file?: DiskChapter): string[] {
  // The document may call it by another title than its file.
  if (file && file.wordCount === section?.word_count) return [looksOf(id, file.title, file.wordCount)];
  const saved = lastSavedText(projectDir, join(projectDir, section?.content_file ?? ""));
  const facts: Partial<TextFacts> = saved ? factsOf(decodeFileToUtf8(saved)) : {};
  return [...new Set([looksOf(id, title, section?.word_count), looksOf(id, facts.title ?? id, facts.wordCount)])];
}

const looksOf = (id: string, title: string, wordCount = 0): string => `${wordCount} ${title === id ? "" : title}`;
