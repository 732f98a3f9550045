import {
  applyEpisodeActions,
  type EpisodeOutline,
  type EpisodeUpdatePatch,
  groupByKey,
  isFilledText,
  newEpisode,
  recordOf,
} from "@tessary/shared-contracts";
import { oncePerValue } from "../store/creative-fields/once-per-value";
import { numOrZero } from "./phase-scenes";
import { phasesOf } from "./working-copy";

/** Null for something that is stored in the place of a list and must not be written over. */
export function coerceEpisodeList(current: unknown): EpisodeOutline[] | null {
  if (current === undefined || current === null) return [];
  return Array.isArray(current) ? current : null;
}

const NO_EPISODES: readonly EpisodeOutline[] = [];

/**
 * In story order. An episode whose phase is not in the outline, or that names none, is listed with the one before it: no
 * episode is ever out of sight. The same list as long as the episodes and the phases are the same.
 */
export const episodesForPhase = (episodes: unknown, outline: unknown, phaseId: string): readonly EpisodeOutline[] => {
  const phaseIds = recordOf(outline) ? phaseIdsOf(outline as object) : "";
  if (known.phaseIds !== phaseIds) known = { phaseIds, listsOf: listsByPhase(phaseIds.split("\n")) };
  return (Array.isArray(episodes) && known.listsOf(episodes).get(phaseId)) || NO_EPISODES;
};

/** A text, so that the same phases are the same value. */
const phaseIdsOf = oncePerValue((outline) =>
  phasesOf(outline)
    .map(({ id }) => id)
    .join("\n"),
);

const listsByPhase = (phaseIds: readonly string[]) =>
  oncePerValue((episodes) => {
    const inOrder = (episodes as EpisodeOutline[]).toSorted((a, b) => numOrZero(a.index) - numOrZero(b.index));
    const phaseOf = ({ phase_ref: id }: EpisodeOutline) => (id && phaseIds.includes(id) ? id : undefined);
    let phase = inOrder.map(phaseOf).find(isFilledText) ?? phaseIds[0];
    return groupByKey(inOrder, (episode) => {
      phase = phaseOf(episode) ?? phase;
      return phase;
    });
  });

let known = { phaseIds: "", listsOf: listsByPhase([]) };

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
