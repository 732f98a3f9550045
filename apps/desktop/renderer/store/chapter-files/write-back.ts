import {
  type BrimelDesktop,
  type ChapterInput,
  errorMessage,
  saysTheSame,
  type WriteResult,
} from "@tessary/shared-contracts";
import type { GetState, SetState } from "../create-slice";
import { knownVersionOf } from "../project/known-version";
import { refreshProjectDocument } from "../project/refresh-document";
import { stillOpen } from "../project/still-open";
import { createQueue } from "../queue";
import { tellAuthor } from "../tell-author";
import type { ChapterRecord } from "./chapter-record";
import { storedChaptersOf } from "./stored-chapters";

/** How often in a row the list is derived anew because somebody else wrote. The next change of it begins again. */
const MAX_REREADS = 3;

export interface ChapterWriteBack {
  schedule(): void;
  /** Resolves when every list scheduled before has been written, or refused. */
  settled(): Promise<void>;
}

/**
 * Brings the window's chapter list into the project document whenever the two differ. The list is built on the document
 * read last: once somebody else has written, the document is read again instead, or what they wrote would be lost.
 */
export function createChapterWriteBack(set: SetState, get: GetState, desktop: BrimelDesktop): ChapterWriteBack {
  const enqueue = createQueue();
  const knownVersion = knownVersionOf(desktop);
  const storedChapters = storedChaptersOf(desktop);
  let rereads = 0;

  async function writeLatest() {
    const { currentProject, novelChapters } = get();
    const projectPath = currentProject?.path;
    if (!projectPath || isStored(novelChapters, storedChapters.of(projectPath).chapters)) {
      rereads = 0;
      return;
    }
    const isStillOpen = stillOpen(get);
    const isDocumentKnown = await knownVersion.holds(projectPath);
    // A newer list has a write of its own waiting.
    if (!isStillOpen() || get().novelChapters !== novelChapters) return;
    const failure = isDocumentKnown ? await persist(novelChapters, projectPath) : undefined;
    if (!isStillOpen()) {
      if (failure) tellFailure(failure.reason);
      return;
    }
    if (isDocumentKnown && !failure) {
      rereads = 0;
      storedChapters.remember(projectPath, { chapters: novelChapters });
    } else if (failure && (await knownVersion.holds(projectPath))) {
      rereads = 0;
      tellFailure(failure.reason);
    } else if (rereads < MAX_REREADS) {
      // Also where a chapter got another name while the list was on its way.
      rereads += 1;
      void refreshProjectDocument({ getState: get, setState: set, desktop }, projectPath, { hydrate: false });
    } else {
      rereads = 0;
      if (failure) tellFailure(failure.reason);
      console.warn(
        "[chapter-files] the project document keeps changing: its chapters are written with the next change",
      );
    }
  }

  /** Answers why the list was not written. */
  async function persist(
    chapters: readonly ChapterRecord[],
    projectPath: string,
  ): Promise<{ reason: unknown } | undefined> {
    try {
      const { chapters: stored } = storedChapters.of(projectPath);
      const answer = await persistChaptersMeta(desktop, chapters, projectPath, stored);
      return answer.ok ? undefined : { reason: answer.error };
    } catch (error) {
      return { reason: error };
    }
  }
  const tellFailure = (error: unknown) =>
    tellAuthor({ getState: get }, "error", "workspace.chaptersNotStored", { reason: errorMessage(error) });

  return {
    schedule: () => void enqueue(writeLatest).catch(tellFailure),
    settled: () => enqueue(async () => undefined),
  };
}

/** A folder that cannot be read for a moment looks empty: an empty list never replaces chapters. */
function isStored(chapters: readonly ChapterRecord[], stored: readonly ChapterRecord[]): boolean {
  if (chapters.length === 0) return true;
  const asSent = (chapter: ChapterRecord | undefined) => chapter && JSON.stringify(toDocument(chapter));
  return (
    chapters.length === stored.length &&
    chapters.every((chapter, place) => chapter === stored[place] || asSent(chapter) === asSent(stored[place]))
  );
}

async function persistChaptersMeta(
  desktop: BrimelDesktop,
  chapters: readonly ChapterRecord[],
  projectPath: string,
  stored: readonly ChapterRecord[],
): Promise<WriteResult> {
  const storedById = new Map(stored.map((chapter) => [chapter.id, chapter]));
  // All that is left out stays in the document, as an agent may have written it by now. Thousands of chapters take long to send.
  const input = chapters.map((chapter) => changesIn(chapter, storedById.get(chapter.id)));
  const save = () => desktop.syncChaptersMeta(projectPath, input);
  return knownVersionOf(desktop).ownWrite(projectPath, save, ({ ok }) => ok);
}

function changesIn(chapter: ChapterRecord, stored: ChapterRecord | undefined): ChapterInput {
  const { id } = chapter;
  if (chapter === stored) return { id };
  const before = new Map(Object.entries(stored ? toDocument(stored) : {}));
  const changed = Object.entries(toDocument(chapter)).filter(([name, value]) => !saysTheSame(before.get(name), value));
  return { ...Object.fromEntries(changed), id };
}

/** What the window does not know of a chapter is left out, and stays in the document. */
const toDocument = (chapter: ChapterRecord): ChapterInput => ({
  id: chapter.id,
  title: chapter.title,
  sort_order: chapter.sortOrder,
  status: chapter.status,
  summary: chapter.summary,
  summary_source: chapter.summarySource,
  sections: chapter.sections.map((section) => ({
    id: section.id,
    title: section.title,
    sort_order: section.sortOrder,
    content_file: section.contentFile,
    word_count: section.wordCount,
  })),
});
