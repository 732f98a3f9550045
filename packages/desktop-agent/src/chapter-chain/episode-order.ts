import {
  type EpisodeOutline,
  episodeOutlineSchema,
  isFilledText,
  recordsIn,
  validItems,
} from "@tessary/shared-contracts";

// Where episodes stand in the story. A run carries the outlines as they were stored, unchecked, and a long novel has
// thousands of them: each question here looks at no more than it needs.

/** An outline as far as its place in the story can be told. */
export interface PlacedEpisode {
  id: string;
  index: number;
  [field: string]: unknown;
}

export function placedEpisodes(episodeOutlines: unknown): PlacedEpisode[] {
  return recordsIn(episodeOutlines).filter(isPlaced);
}

function isPlaced(outline: Record<string, unknown>): outline is PlacedEpisode {
  return isFilledText(outline.id) && Number.isFinite(outline.index);
}

export function indexByEpisodeId(episodeOutlines: unknown): Map<string, number> {
  return new Map(placedEpisodes(episodeOutlines).map(({ id, index }) => [id, index]));
}

/** The episode's place in the story, counted from 0. */
export function resolveEpisodeIndex(episodeOutlines: unknown, episodeId: string | undefined): number | undefined {
  const index = recordsIn(episodeOutlines).find(({ id }) => id === episodeId)?.index;
  return typeof index === "number" && Number.isFinite(index) && index >= 0 ? index : undefined;
}

/**
 * The episode itself and its neighbours, one on each side unless `distance` says more; all of an index, where several
 * share one.
 */
export function selectEpisodeOutlineWindow(
  episodeOutlines: unknown,
  episodeId: string | undefined,
  distance = 1,
): EpisodeOutline[] {
  if (!episodeId) return [];
  const outlines = recordsIn(episodeOutlines);
  const own = outlines.filter(({ id }) => id === episodeId);
  const [current] = validItems(episodeOutlineSchema, own);
  if (!current) return [];
  const near = outlines.filter(({ index }) => Math.abs(Number(index) - current.index) <= distance);
  return validItems(episodeOutlineSchema, near).sort((a, b) => a.index - b.index);
}
