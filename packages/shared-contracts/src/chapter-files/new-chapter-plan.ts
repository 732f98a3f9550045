import type { Chapter } from "../project-document/novel";
import type { ProjectDocument } from "../project-document/project-document";
import { frontmatterOrder } from "./chapter-front-matter";
import { CONTROL_CHARS, ILLEGAL_DISK_CHARS, sanitizeDiskName } from "./disk-names";
import {
  type EpisodesAndChapters,
  episodeIdsByChapter,
  episodeNumbering,
  inReadingOrder,
  numberInName,
  withEpisodeChapters,
} from "./episode-chapters";

const STEM_SEGMENT_MAX_LENGTH = 40;

/** A chapter file that is to be created for an episode without a chapter. */
export interface NewChapterPlan {
  /** The file name without ".md", which is also the chapter's id. */
  stem: string;
  /** Counted from 0, unlike the number in the stem. */
  episodeIndex: number;
  title: string;
  /** The chapter that stands before it in the book, if any does. */
  previousId?: string;
}

export interface NewChapterRequest {
  episodeId: string;
  document: EpisodesAndChapters;
  title?: string;
  /** The document need not know every file yet. */
  isTaken?(stem: string): boolean;
}

/** Nothing for an episode that is not in the outline, or has its chapter. */
export function planAutoCreateChapter(request: NewChapterRequest): NewChapterPlan | undefined {
  const { episodeId, document, title = "", isTaken = () => false } = request;
  const episode = document.episode_outlines?.find(({ id }) => id === episodeId);
  const episodeOf = episodeIdsByChapter(document);
  if (!episode || [...episodeOf.values()].includes(episodeId)) return undefined;

  const segment = sanitizeChapterStemSegment(title);
  const { number, name } = namesOf(episodeNumbering(document)(episode), segment, document);
  const chapters = (document.novel?.chapters ?? []).toSorted((a, b) => (a.sort_order ?? 0) - (b.sort_order ?? 0));
  // A file that is gone may come back to its own episode.
  const ofOthers = Object.entries(document.novel?.episode_chapters ?? {}).filter(([id]) => id !== episodeId);
  const known = new Set([...chapters.map(({ id }) => id), ...ofOthers.map(([, chapterId]) => chapterId)]);
  let stem = name;
  for (let count = 2; known.has(stem) || isTaken(stem); count++) stem = `${name}-${count}`;

  const later = new Set(document.episode_outlines?.filter(({ index }) => index > episode.index).map(({ id }) => id));
  const next = chapters.findIndex(({ id }) => later.has(episodeOf.get(id) ?? ""));
  const previous = chapters[(next === -1 ? chapters.length : next) - 1];
  return { stem, episodeIndex: episode.index, title: segment || number, ...(previous && { previousId: previous.id }) };
}

const ONLY_LATIN = /^(?=.*\p{L})[\P{L}\p{Script=Latin}]+$/u;

/** Books of other languages say "Chapter 3". "ch-012" may stand in any, so its title and the new one tell. */
function namesOf(count: number, segment: string, { novel }: EpisodesAndChapters): { number: string; name: string } {
  const numbered = novel?.chapters.filter(({ id }) => numberInName(id) !== null).at(-1)?.id ?? "";
  const isLatin = /^chapter/i.test(numbered) || ONLY_LATIN.test(numbered.replace(/^ch/i, "") + segment);
  const digits = /\d+/.exec(numbered)?.[0].length ?? 2;
  const number = isLatin ? `Chapter ${String(count).padStart(digits, "0")}` : `第${String(count).padStart(2, "0")}章`;
  return { number, name: segment ? `${number}${isLatin ? " - " : "-"}${segment}` : number };
}

/** The title as it can stand in the name of a chapter file; empty when nothing of it can. */
export function sanitizeChapterStemSegment(title: string): string {
  const legal = title.split(ILLEGAL_DISK_CHARS).join("").split(CONTROL_CHARS).join("");
  return sanitizeDiskName(legal.replace(/\s+/g, " ").trim(), { maxLength: STEM_SEGMENT_MAX_LENGTH });
}

/**
 * Beside chapters with an `order` in their front matter the new one needs one too, or the folder would sort it behind them
 * all; beside the others it would come first. `previousText` is that of the chapter before it.
 */
export function autoCreatedChapterFileContent(plan: NewChapterPlan, body = "", previousText = ""): string {
  const previousOrder = plan.previousId === undefined ? plan.episodeIndex - 1 : frontmatterOrder(previousText);
  const frontMatter = previousOrder === null ? "" : `---\norder: ${previousOrder + 1}\n---\n\n`;
  const header = `${frontMatter}# ${plan.title}\n`;
  return body ? `${header}\n${body}` : header;
}

/** The document with the planned chapter where its episode stands. All others stay with theirs. */
export function withNewChapter(
  project: ProjectDocument,
  episodeId: string,
  { stem, title }: Pick<NewChapterPlan, "stem" | "title">,
): ProjectDocument {
  const { novel, episode_outlines } = withEpisodeChapters(project);
  const sections = [{ id: `${stem}_main`, sort_order: 0, content_file: `chapters/${stem}.md` }];
  const added: Chapter = { id: stem, title, sort_order: 0, sections };
  const chapters = [...(novel?.chapters ?? []), added];
  const told = { ...novel, chapters, episode_chapters: { ...novel?.episode_chapters, [episodeId]: stem } };
  const placed = inReadingOrder(chapters, { episode_outlines, novel: told }).find(({ chapter }) => chapter === added);
  added.sort_order = placed?.place ?? chapters.length - 1;
  return { ...project, novel: told };
}
