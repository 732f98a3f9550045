import { groupByKey } from "../record-rules/keyed-list";
import { HANZI_NUMERAL_CLASS, parseChapterHeadingNumber } from "../text-segments/heading-number";

export interface PlannedEpisode {
  id: string;
  /** Counted from 0. */
  index: number;
}

/** A chapter as the project document lists it; the document may not have been checked yet. */
export interface RegisteredChapter {
  /** The name of its file, without the ending. */
  id: string;
  sort_order?: number | null;
}

/** What a project document says of its episodes and their chapters. */
export interface EpisodesAndChapters {
  episode_outlines?: readonly PlannedEpisode[] | null;
  novel?: {
    chapters: readonly RegisteredChapter[];
    /** From episode to chapter. An entry outlives both, since either may come back. */
    episode_chapters?: Readonly<Record<string, string>>;
  } | null;
}

/**
 * The chapter of each episode that has one. What has been written down holds. A new file belongs to the episode that its
 * number tells, and to none where that is in doubt: the next run of the episode would write over it.
 */
export function chaptersByEpisode({ episode_outlines, novel }: EpisodesAndChapters): Map<string, string> {
  const episodes = episode_outlines ?? [];
  const chapters = novel?.chapters ?? [];
  const recorded = new Map(Object.entries(novel?.episode_chapters ?? {}));
  const isOutlineKnown = recorded.size === 0 || episodes.some(({ id }) => recorded.has(id));
  if (!novel?.episode_chapters || !isOutlineKnown) {
    // From an older version, or written before this outline was planned.
    const byNumber = pairByNumber(episodes, chapters);
    const byPlace = pairByPlace(episodes, chapters);
    return byPlace.size > byNumber.size ? byPlace : byNumber;
  }

  const present = new Set(chapters.map(({ id }) => id));
  const pairs = new Map<string, string>();
  for (const { id } of episodes) {
    const chapterId = recorded.get(id);
    if (chapterId !== undefined && present.delete(chapterId)) pairs.set(id, chapterId);
  }
  const once = new Set(recorded.values());
  const newChapters = chapters.filter(({ id }) => !once.has(id));
  if (newChapters.length === 0) return pairs;
  const found = pairByNumber(episodes, newChapters, recorded);
  for (const [episodeId, chapterId] of found) if (!pairs.has(episodeId)) pairs.set(episodeId, chapterId);
  return pairs;
}

/** The episode of each chapter that has one. */
export function episodeIdsByChapter(document: EpisodesAndChapters): Map<string, string> {
  return new Map([...chaptersByEpisode(document)].map(([episodeId, chapterId]) => [chapterId, episodeId]));
}

/**
 * The chapter that an episode is written into. A caller may name one that has no episode yet, for an episode without a
 * chapter: the two become a pair once the text is there. `refusal` says why it cannot be the one that was named.
 */
export function chapterToWrite(
  document: EpisodesAndChapters,
  episodeId: string,
  namedChapterId?: string,
): { chapterId?: string; refusal?: string } {
  const chapters = chaptersByEpisode(document);
  const ownChapterId = chapters.get(episodeId);
  if (!namedChapterId || namedChapterId === ownChapterId) return { chapterId: ownChapterId };
  if (ownChapterId !== undefined)
    return { refusal: `这一集的正文在「${ownChapterId}」，不能再写进「${namedChapterId}」。` };
  if (!document.novel?.chapters.some(({ id }) => id === namedChapterId)) {
    return { refusal: `稿件里没有「${namedChapterId}」这一章。不指定章节，就会为这一集新建一章。` };
  }
  const isOfAnother = [...chapters.values()].includes(namedChapterId);
  return isOfAnother
    ? { refusal: `「${namedChapterId}」写的是另一集，不能换成这一集的正文。` }
    : { chapterId: namedChapterId };
}

/** The recorded pairs with this one, which ends whatever either was paired with before. */
export function withPair(
  recorded: Readonly<Record<string, string>> | undefined,
  episodeId: string,
  chapterId: string,
): Record<string, string> {
  const others = Object.entries(recorded ?? {}).filter(([, told]) => told !== chapterId);
  return { ...Object.fromEntries(others), [episodeId]: chapterId };
}

/** The document with every pair written down; the same one when they are. */
export function withEpisodeChapters<Document extends EpisodesAndChapters>(document: Document): Document {
  const { episode_outlines, novel } = document;
  if (!episode_outlines?.length) return document;
  const recorded = novel?.episode_chapters;
  const pairs = [...chaptersByEpisode(document)];
  if (recorded && pairs.every(([episodeId, chapterId]) => recorded[episodeId] === chapterId)) return document;
  const episode_chapters = { ...recorded, ...Object.fromEntries(pairs) };
  return { ...document, novel: { chapters: [], ...novel, episode_chapters } };
}

export interface PlacedChapter<Chapter> {
  chapter: Chapter;
  episodeId?: string;
  /** Counted from 0. */
  place: number;
}

/**
 * The chapters of the book from first to last, with the place that each counts as. Those with an episode stand in the
 * order of the outline and have its number; each of the others stays behind the chapter that it follows in the folder.
 */
export function inReadingOrder<Chapter extends RegisteredChapter>(
  inFolderOrder: readonly Chapter[],
  { episode_outlines, novel }: EpisodesAndChapters,
): PlacedChapter<Chapter>[] {
  const episodeOf = episodeIdsByChapter({ episode_outlines, novel: { ...novel, chapters: inFolderOrder } });
  const indices = new Map(episode_outlines?.map(({ id, index }) => [id, index]));
  /** Each chapter with an episode, and the others behind it. */
  const runs: { index: number; chapters: Omit<PlacedChapter<Chapter>, "place">[] }[] = [{ index: -1, chapters: [] }];
  for (const chapter of inFolderOrder) {
    const episodeId = episodeOf.get(chapter.id);
    const index = indices.get(episodeId ?? "");
    if (index === undefined) runs.at(-1)?.chapters.push({ chapter });
    else runs.push({ index, chapters: [{ chapter, episodeId }] });
  }
  runs.sort((one, other) => one.index - other.index);
  return runs.flatMap(({ index, chapters }, at) => {
    const next = runs[at + 1]?.index ?? Number.POSITIVE_INFINITY;
    const first = Math.max(index, 0);
    return chapters.map((placed, count) => ({ ...placed, place: Math.min(first + count, next) }));
  });
}

/** Answers the number that a new chapter gets in its name, counted on from the chapters around it. */
export function episodeNumbering(document: EpisodesAndChapters): (episode: PlannedEpisode) => number {
  const recorded = new Map(Object.entries(withEpisodeChapters(document).novel?.episode_chapters ?? {}));
  const numbered = numberedEpisodes(document.episode_outlines ?? [], recorded).sort((a, b) => a.index - b.index);
  return ({ index }) => {
    const neighbour =
      numbered.findLast((episode) => episode.index < index) ?? numbered.find((episode) => episode.index > index);
    const number = neighbour ? neighbour.number + index - neighbour.index : 0;
    return number > 0 ? number : index + 1;
  };
}

const NUMBERED_NAME = new RegExp(
  `^(?:第\\s*([0-9０-９]+|[${HANZI_NUMERAL_CLASS}]{1,8})\\s*[章回节话集]|(?:ch(?:apter)?[-_. ]*)?([0-9]{1,4})(?![0-9年月卷部册季]|[-_.][0-9]))`,
  "i",
);

/** "第13章 雨夜", "013" and "ch-013" are chapter 13; a date and a volume are none. */
export function numberInName(chapterId: string): number | null {
  const [, counted, plain] = NUMBERED_NAME.exec(chapterId) ?? [];
  const number = counted ?? plain;
  return number === undefined ? null : parseChapterHeadingNumber(number);
}

/** What a chapter is called where only its file is known. Tools find it by that. */
export function chapterLabel(chapterId: string): string {
  const number = numberInName(chapterId);
  return number === null ? chapterId : `第${number}章`;
}

interface NumberedEpisode {
  number: number;
  index: number;
}

/**
 * Counted from the numbers that have been given already, since a prologue or an interlude shifts them. `recorded` also
 * tells of files that are gone: one that comes back under another title keeps its number.
 */
function pairByNumber(
  episodes: readonly PlannedEpisode[],
  chapters: readonly RegisteredChapter[],
  recorded: ReadonlyMap<string, string> = new Map(),
): Map<string, string> {
  const numbered = numberedEpisodes(episodes, recorded);
  const indexOf = ({ id }: RegisteredChapter) => {
    const number = numberInName(id);
    return number === null ? undefined : indexOfNumber(number, numbered);
  };
  return pairOneToOne(episodes, chapters, indexOf);
}

function numberedEpisodes(
  episodes: readonly PlannedEpisode[],
  recorded: ReadonlyMap<string, string>,
): NumberedEpisode[] {
  return episodes
    .map(({ id, index }) => ({ index, number: numberInName(recorded.get(id) ?? "") }))
    .filter((episode): episode is NumberedEpisode => episode.number !== null)
    .sort((one, other) => one.number - other.number || one.index - other.index);
}

/** Undefined where the numbers before and behind it disagree. */
function indexOfNumber(number: number, numbered: readonly NumberedEpisode[]): number | undefined {
  const before = numbered.findLast((episode) => episode.number <= number) ?? { number: 1, index: 0 };
  const behind = numbered.find((episode) => episode.number >= number) ?? before;
  const index = before.index + number - before.number;
  return index === behind.index + number - behind.number ? index : undefined;
}

const pairByPlace = (episodes: readonly PlannedEpisode[], chapters: readonly RegisteredChapter[]) =>
  pairOneToOne(episodes, chapters, ({ sort_order }) => sort_order ?? undefined);

function pairOneToOne(
  episodes: readonly PlannedEpisode[],
  chapters: readonly RegisteredChapter[],
  indexOf: (chapter: RegisteredChapter) => number | undefined,
): Map<string, string> {
  const chaptersAt = groupByKey(chapters, indexOf);
  const pairs = new Map<string, string>();
  for (const [index, [episode, anotherEpisode]] of groupByKey(episodes, (planned) => planned.index)) {
    const [chapter, anotherChapter] = chaptersAt.get(index) ?? [];
    if (chapter && !anotherChapter && !anotherEpisode) pairs.set(episode.id, chapter.id);
  }
  return pairs;
}
