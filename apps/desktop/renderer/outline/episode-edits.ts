import {
  applyEpisodeActions,
  type EpisodeOutline,
  type EpisodeUpdatePatch,
  groupByKey,
  newEpisode,
} from "@tessary/shared-contracts";
import { oncePerValue } from "../store/creative-fields/once-per-value";
import { numOrZero } from "./phase-scenes";

/** Null for something that is stored in the place of a list and must not be written over. */
export function coerceEpisodeList(current: unknown): EpisodeOutline[] | null {
  if (current === undefined || current === null) return [];
  return Array.isArray(current) ? current : null;
}

const NO_EPISODES: readonly EpisodeOutline[] = [];

/**
 * In story order. An episode that names no phase is listed with the one before it. The same list as long as the episodes
 * are the same.
 */
export const episodesForPhase = (episodes: unknown, phaseId: string): readonly EpisodeOutline[] =>
  (Array.isArray(episodes) && episodesByPhase(episodes).get(phaseId)) || NO_EPISODES;

const episodesByPhase = oncePerValue((episodes) => {
  const inOrder = (episodes as EpisodeOutline[]).toSorted((a, b) => numOrZero(a.index) - numOrZero(b.index));
  let phase = inOrder.find(({ phase_ref }) => phase_ref)?.phase_ref;
  return groupByKey(inOrder, ({ phase_ref }) => {
    phase = phase_ref || phase;
    return phase;
  });
});

// What the stored list becomes; null when nothing is to be written.

export function projectEpisodeAdd(current: unknown, phaseId: string, title: string): EpisodeOutline[] | null {
  const episodes = coerceEpisodeList(current);
  if (!episodes) return null;
  const last = episodes.reduce((highest, { index }) => Math.max(highest, numOrZero(index)), -1);
  const episode = newEpisode({ id: `ep-${crypto.randomUUID()}`, index: last + 1, title, phase_ref: phaseId });
  return applyEpisodeActions(episodes, [{ op: "add_episode", episode }]);
}

export function projectEpisodeUpdate(
  current: unknown,
  episodeId: string,
  patch: EpisodeUpdatePatch,
): EpisodeOutline[] | null {
  const episodes = listWith(current, episodeId);
  return episodes && applyEpisodeActions(episodes, [{ op: "update_episode", episodeId, patch }]);
}

export function projectEpisodeRemove(current: unknown, episodeId: string): EpisodeOutline[] | null {
  const episodes = listWith(current, episodeId);
  return episodes && applyEpisodeActions(episodes, [{ op: "remove_episode", episodeId }]);
}

/** An episode that is gone was removed meanwhile, or belongs to another project. */
function listWith(current: unknown, episodeId: string): EpisodeOutline[] | null {
  const episodes = coerceEpisodeList(current);
  return episodes?.some(({ id }) => id === episodeId) ? episodes : null;
}
