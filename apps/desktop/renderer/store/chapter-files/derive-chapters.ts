import {
  type BrimelDesktop,
  type DiskChapter,
  episodeIdsByChapter,
  inReadingOrder,
  type StoredChapterList,
  withEpisodeChapters,
} from "@tessary/shared-contracts";
import { storedEpisodes } from "../scene-graph/scene-chapters";
import type { ChapterRecord } from "./chapter-record";
import { inFolderOrder, mergeDiskAndStoredChapters, type NamedChapter, normalizeStatus } from "./merge-chapters";
import type { StoredNovel } from "./stored-chapters";

export function chaptersFromProjectDocument(document: Partial<StoredChapterList>): ChapterRecord[] {
  const episodeOf = episodeIdsByChapter(document);
  return (document.novel?.chapters ?? []).map((chapter) => ({
    id: chapter.id,
    title: chapter.title,
    sortOrder: chapter.sort_order,
    episodeId: episodeOf.get(chapter.id),
    status: normalizeStatus(chapter.status),
    summary: chapter.summary,
    summarySource: chapter.summary_source,
    sections: chapter.sections.map((section) => ({
      id: section.id,
      title: section.title,
      sortOrder: section.sort_order,
      contentFile: section.content_file,
      wordCount: section.word_count,
    })),
  }));
}

/** All that a project document says of the manuscript. */
export function storedNovelOf(document: Partial<StoredChapterList>): StoredNovel {
  const { former_chapters, episode_chapters } = document.novel ?? {};
  const former = chaptersFromProjectDocument({ novel: { chapters: former_chapters ?? [] } });
  return {
    chapters: chaptersFromProjectDocument(document),
    episodeChapters: episode_chapters,
    formerChapters: new Map(former.map((chapter) => [chapter.id, chapter])),
  };
}

/** The chapters that lie in the project folder, with what `stored` notes of them, in the order of the outline. */
export async function deriveChaptersFromDisk(
  desktop: BrimelDesktop,
  projectPath: string,
  stored: StoredNovel,
  episodeOutlines: unknown,
): Promise<StoredNovel> {
  if (!projectPath || !desktop.readChapters) return stored;
  const onDisk = await desktop.readChapters(projectPath).catch(() => null);
  if (!onDisk) return stored;

  const known = [...stored.chapters, ...cameBack(stored, onDisk)];
  const storedPlaces = new Map(known.map(({ id, sortOrder }) => [id, sortOrder]));
  const chapters = inFolderOrder(withFormerTitles(desktop, projectPath, onDisk), known).map((chapter, place) => ({
    ...chapter,
    sort_order: storedPlaces.get(chapter.id) ?? place,
  }));
  const story = withEpisodeChapters({
    episode_outlines: storedEpisodes(episodeOutlines),
    novel: { chapters, episode_chapters: stored.episodeChapters },
  });
  return {
    chapters: mergeDiskAndStoredChapters(inReadingOrder(chapters, story), known),
    episodeChapters: story.novel.episode_chapters,
  };
}

/** A file can be away for a moment, as when it is synchronised, or be fetched back. Another text begins without notes. */
function cameBack({ formerChapters }: StoredNovel, onDisk: readonly DiskChapter[]): ChapterRecord[] {
  return onDisk.flatMap(({ id, wordCount }) => {
    const former = formerChapters?.get(id);
    return former && wordCount && former.sections[0]?.wordCount === wordCount ? [former] : [];
  });
}

/**
 * The chapters with what one file says by now. Nothing when that may change more than its own entry, or when the file has not
 * been read with the others.
 */
export async function withChapterRead(
  desktop: BrimelDesktop,
  projectPath: string,
  contentFile: string,
  current: () => { stored: StoredNovel; chapters: readonly ChapterRecord[] },
): Promise<readonly ChapterRecord[] | undefined> {
  const [onDisk] = await desktop.readChapters(projectPath, contentFile).catch(() => []);
  const { stored, chapters } = current();
  const former = chapters.find(({ id }) => id === onDisk?.id);
  const before = onDisk && knownChapters(desktop, projectPath).get(onDisk.id);
  if (!former || !before || onDisk.isUnread || onDisk.explicitOrder !== before.explicitOrder) return undefined;
  const placed = withFormerTitles(desktop, projectPath, [onDisk]).map((chapter) => ({
    chapter,
    episodeId: former.episodeId,
    place: former.sortOrder,
  }));
  const [read = former] = mergeDiskAndStoredChapters(placed, stored.chapters);
  return chapters.map((chapter) => (chapter === former ? read : chapter));
}

/** What the files of the project read last called their chapters, now and before the author changed it. */
const lastRead = new WeakMap<BrimelDesktop, { projectPath: string; chapters: Map<string, NamedChapter> }>();

function knownChapters(desktop: BrimelDesktop, projectPath: string): Map<string, NamedChapter> {
  const last = lastRead.get(desktop);
  if (last?.projectPath === projectPath) return last.chapters;
  const chapters = new Map<string, NamedChapter>();
  lastRead.set(desktop, { projectPath, chapters });
  return chapters;
}

function withFormerTitles(
  desktop: BrimelDesktop,
  projectPath: string,
  chapters: readonly DiskChapter[],
): NamedChapter[] {
  const known = knownChapters(desktop, projectPath);
  return chapters.map((chapter) => {
    if (chapter.isUnread) return chapter;
    const before = known.get(chapter.id);
    const named = { ...chapter, formerTitle: before?.title === chapter.title ? before.formerTitle : before?.title };
    known.set(chapter.id, named);
    return named;
  });
}
