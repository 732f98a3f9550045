import { chaptersByEpisode, type ProjectDocument } from "@tessary/shared-contracts";

export interface EpisodePairs {
  chapterOf: ReadonlyMap<string, string>;
  episodeOf: ReadonlyMap<string, string>;
  /** The places of all episodes in the outline, counted from 0. */
  indexOf: ReadonlyMap<string, number>;
}

const known = new WeakMap<ProjectDocument, EpisodePairs>();

/** Which chapter tells which episode. Every save of a chapter asks, mostly about the document that the last one met. */
export function episodePairsOf(document: ProjectDocument): EpisodePairs {
  const former = known.get(document);
  if (former) return former;
  const chapterOf = chaptersByEpisode(document);
  const episodeOf = new Map([...chapterOf].map(([episodeId, chapterId]) => [chapterId, episodeId]));
  const indexOf = new Map(document.episode_outlines?.map(({ id, index }) => [id, index]));
  const pairs = { chapterOf, episodeOf, indexOf };
  // A loaded document stays as it is. One that is still being changed will tell something else.
  if (Object.isFrozen(document)) known.set(document, pairs);
  return pairs;
}
