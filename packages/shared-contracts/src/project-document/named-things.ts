import {
  chaptersByEpisode,
  episodeNumbering,
  numberInName,
  type PlannedEpisode,
  type RegisteredChapter,
} from "../chapter-files/episode-chapters";
import type { SceneGraph } from "../scene-graph/scene-records";
import { cardAliases } from "../setting-cards/card-aliases";
import type { AssetCard } from "../setting-cards/card-records";
import type { Named } from "../text/find-named";
import { isFilledText } from "../text/record";

interface NamedBook {
  episode_outlines?: readonly (PlannedEpisode & { title?: string })[] | null;
  novel?: {
    chapters: readonly (RegisteredChapter & { title?: string })[];
    episode_chapters?: Readonly<Record<string, string>>;
  } | null;
}

/** Authors call an episode by its own title, or by the number, name or title of its chapter. In the order of the outline. */
export function namedEpisodes(book: NamedBook): Named[] {
  const chapterOf = chaptersByEpisode(book);
  const titles = new Map(book.novel?.chapters.map(({ id, title }) => [id, title]));
  const numberOf = chapterNumbering(book, chapterOf);
  return (book.episode_outlines ?? [])
    .toSorted((one, other) => one.index - other.index)
    .map((episode) => {
      const { id, title = "" } = episode;
      const chapterId = chapterOf.get(id) ?? "";
      const number = numberOf(episode);
      const shown = number === null ? title : `第${number}章 ${title}`.trim();
      return { id, names: [shown, title, chapterId, titles.get(chapterId)].filter(isFilledText) };
    });
}

/** What the author calls the chapter of each episode: "第13章", or its name where the book does not count it. */
export function chapterLabels(book: NamedBook): Map<string, string> {
  const chapterOf = chaptersByEpisode(book);
  const numberOf = chapterNumbering(book, chapterOf);
  return new Map(
    book.episode_outlines?.map((episode) => {
      const number = numberOf(episode);
      return [episode.id, number === null ? (chapterOf.get(episode.id) ?? episode.id) : `第${number}章`];
    }),
  );
}

/** Where files have numbers in their names, one without is a prologue or an interlude, which has none. */
function chapterNumbering(book: NamedBook, chapterOf: ReadonlyMap<string, string>) {
  const isCountedByName = [...chapterOf.values()].some((chapterId) => numberInName(chapterId) !== null);
  const numberOf = episodeNumbering(book);
  return (episode: PlannedEpisode): number | null => {
    const chapterId = chapterOf.get(episode.id);
    if (chapterId === undefined || !isCountedByName) return numberOf(episode);
    return numberInName(chapterId);
  };
}

export const namedCards = (cards: readonly AssetCard[] | undefined): Named[] =>
  (cards ?? []).map((card) => ({ id: card.id, names: [card.name, ...cardAliases(card)] }));

export const namedScenes = ({ nodes }: Pick<SceneGraph, "nodes">): Named[] =>
  nodes.map(({ id, title }) => ({ id, names: title ? [title] : [] }));

export const namedLines = ({ lines }: Pick<SceneGraph, "lines">): Named[] => {
  const main = lines.find(({ is_main_thread: isMain }) => isMain);
  return lines.map((line) => ({ id: line.id, names: line === main ? [line.name, "主线"] : [line.name] }));
};
