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
 * A chapter is known by its heading and length. Where two texts have the same, nobody can tell which is which. Programs that
 * copy a file and delete it later leave one that is registered by then, with nothing noted of it.
 */
function findNewIds(
  projectDir: string,
  document: ProjectDocument,
  onDisk: readonly DiskChapter[],
): Map<string, string> {
  const registered = document.novel?.chapters ?? [];
  const present = new Set(onDisk.map(({ id }) => id));
  const known = new Set(chaptersByEpisode(document).values());
  for (const { id, summary } of registered) if (summary) known.add(id);
  const gone = registered.filter(({ id }) => !present.has(id));
  const come = groupByKey(
    onDisk.filter(({ id, wordCount }) => !known.has(id) && wordCount),
    ({ id, title, wordCount }) => looksOf(id, title, wordCount),
  );
  const formerLooks = groupByKey(
    gone.flatMap((chapter) => looksBefore(projectDir, chapter).map((looks) => ({ looks, id: chapter.id }))),
    ({ looks }) => looks,
  );
  const newIds = new Map<string, string>();
  for (const [looks, [former, anotherFormer]] of formerLooks) {
    const [file, anotherFile] = come.get(looks) ?? [];
    if (file && !anotherFile && !anotherFormer) newIds.set(former.id, file.id);
  }
  return newIds;
}

/** As the document has it, and as the author saved it last: the document follows later. */
function looksBefore(projectDir: string, { id, title, sections: [section] }: Chapter): string[] {
  const saved = lastSavedText(projectDir, join(projectDir, section?.content_file ?? ""));
  const facts: Partial<TextFacts> = saved ? factsOf(decodeFileToUtf8(saved)) : {};
  return [...new Set([looksOf(id, title, section?.word_count), looksOf(id, facts.title ?? id, facts.wordCount)])];
}

const looksOf = (id: string, title: string, wordCount = 0): string => `${wordCount} ${title === id ? "" : title}`;
