import {
  type BrimelDesktop,
  episodeIdsByChapter,
  inReadingOrder,
  type ProjectDocument,
  withEpisodeChapters,
} from "@tessary/shared-contracts";
import { normalizePath, normalizeRelativePath } from "../project/project-paths";
import { storedEpisodes } from "../scene-graph/scene-chapters";
import type { ChapterRecord } from "./chapter-record";
import { type ChapterFile, chapterFromDiskFile, collectChapterFiles, type DiskChapter } from "./disk-chapters";
import { inFolderOrder, mergeDiskAndStoredChapters, normalizeStatus } from "./merge-chapters";
import type { StoredNovel } from "./stored-chapters";

/** A long book has thousands of files. */
const READS_AT_ONCE = 32;

export function chaptersFromProjectDocument(
  document: Pick<ProjectDocument, "novel" | "episode_outlines">,
): ChapterRecord[] {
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

/**
 * The chapters that lie in the project folder, with what `stored` notes of them, in the order of the outline. With
 * `changedPaths`, inside the project folder, only these files are read, and those that have not been read before.
 */
export async function deriveChaptersFromDisk(
  desktop: BrimelDesktop,
  projectPath: string,
  stored: StoredNovel,
  episodeOutlines: unknown,
  changedPaths?: readonly string[],
): Promise<StoredNovel> {
  if (!projectPath || !desktop.readDirectory) return stored;
  const entries = await desktop.readDirectory(projectPath, 2).catch(() => null);
  if (!entries) return stored;
  const { read, unread } = await readChapterFiles(desktop, projectPath, collectChapterFiles(entries), changedPaths);

  const storedPlaces = new Map(stored.chapters.map(({ id, sortOrder }) => [id, sortOrder]));
  const chapters = inFolderOrder(read, unread, stored.chapters).map((chapter, place) => ({
    ...chapter,
    sort_order: storedPlaces.get(chapter.id) ?? place,
  }));
  const story = withEpisodeChapters({
    episode_outlines: storedEpisodes(episodeOutlines),
    novel: { chapters, episode_chapters: stored.episodeChapters },
  });
  return {
    chapters: mergeDiskAndStoredChapters(inReadingOrder(chapters, story), stored.chapters),
    episodeChapters: story.novel.episode_chapters,
  };
}

/** What the files of the project read last said, by their paths. */
const lastRead = new WeakMap<BrimelDesktop, { projectPath: string; chapters: Map<string, DiskChapter> }>();

/** What this window has written since. Nobody sends it an event for that. */
const writtenSince = new WeakMap<BrimelDesktop, Set<string>>();

/** A chapter in that file is read again the next time that the list is derived. */
export function noteWrittenFile(desktop: BrimelDesktop, path: string): void {
  const written = writtenSince.get(desktop) ?? new Set();
  writtenSince.set(desktop, written.add(normalizePath(path)));
}

async function readChapterFiles(
  desktop: BrimelDesktop,
  projectPath: string,
  files: readonly ChapterFile[],
  changedPaths?: readonly string[],
) {
  const former = lastRead.get(desktop);
  const known = former?.projectPath === projectPath ? former.chapters : new Map<string, DiskChapter>();
  const folder = normalizePath(projectPath).replace(/\/$/, "");
  const written = [...(writtenSince.get(desktop) ?? [])].map((path) => path.slice(folder.length));
  // What is written from now on may be read too early.
  writtenSince.delete(desktop);
  const isChanged = changedPaths ? isAmong([...changedPaths, ...written]) : () => true;
  const chapters: DiskChapter[] = [];
  const unread = new Set<DiskChapter>();

  const waiting = files.entries();
  const readWaiting = async () => {
    for (const [place, { fileName, contentFile }] of waiting) {
      const before = known.get(contentFile);
      if (before && !isChanged(contentFile)) {
        chapters[place] = before;
        continue;
      }
      const content = await desktop.readFile(`${folder}/${contentFile}`).catch(() => null);
      const chapter = { ...chapterFromDiskFile(fileName, contentFile, content), formerTitle: before?.title };
      chapters[place] = chapter;
      if (content === null) unread.add(chapter);
    }
  };
  await Promise.all(Array.from({ length: READS_AT_ONCE }, readWaiting));

  const read = chapters.filter((chapter) => !unread.has(chapter));
  lastRead.set(desktop, { projectPath, chapters: new Map(read.map((chapter) => [chapter.contentFile, chapter])) });
  return { read, unread: [...unread] };
}

/** An event may also name the folder in which files changed. */
function isAmong(changedPaths: readonly string[]): (contentFile: string) => boolean {
  const changed = new Set(changedPaths.map((path) => normalizeRelativePath(path).replace(/\/$/, "")));
  return (file) => changed.has(file) || changed.has(file.slice(0, file.lastIndexOf("/")));
}
