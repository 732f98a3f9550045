/*
 * Turns the character changes that an episode's outline plans into rows for the brief. The outline
 * decides who appears and in what order; the asset cards only add a name and the growth curves
 * only a turning point, both looked up by character id. The inputs arrive unchecked, so rows that
 * cannot be used are dropped one by one.
 */
import {
  type BriefCharacterProgression,
  givenFields,
  isFilledText,
  readGrowthCurves,
  recordsIn,
  textsIn,
} from "@tessary/shared-contracts";

/** Who changes in this episode, from what to what. Absent rather than empty. */
export function compileCharacterProgressions(
  episodeOutlines: unknown,
  episodeId: string | undefined,
  rawGrowthCurves: unknown,
  rawAssetCards: unknown,
): BriefCharacterProgression[] | undefined {
  if (!episodeId) return undefined;
  const outline = recordsIn(episodeOutlines).find(({ id }) => id === episodeId);
  const planned = recordsIn(outline?.character_progressions);
  if (planned.length === 0) return undefined;

  const names = characterNames(rawAssetCards);
  const turningPoints = turningPointsIn(episodeId, rawGrowthCurves);
  const progressions = planned.flatMap(({ characterId, from, to }) => {
    // Only the id has to be filled. Empty texts for `from` and `to` pass, since just their type is
    // checked.
    if (!isFilledText(characterId) || typeof from !== "string" || typeof to !== "string") return [];
    const [characterName, turningPoint] = [names.get(characterId), turningPoints.get(characterId)];
    return givenFields({ characterId, characterName, from, to, turningPoint });
  });
  return progressions.length > 0 ? progressions : undefined;
}

/** The first turning point of each character that the episode hits. */
function turningPointsIn(episodeId: string, rawGrowthCurves: unknown): Map<string, string> {
  const found = new Map<string, string>();
  for (const { character_id, turning_points } of readGrowthCurves(rawGrowthCurves) ?? []) {
    // A curve without a hit sets nothing, so a later curve of the same character may still supply
    // the point.
    if (found.has(character_id)) continue;
    const point = recordsIn(turning_points).find(
      ({ turning_point, linked_episode_ids }) =>
        isFilledText(turning_point) && textsIn(linked_episode_ids).includes(episodeId),
    );
    if (isFilledText(point?.turning_point)) found.set(character_id, point.turning_point);
  }
  return found;
}

/** The first card of an id wins. */
function characterNames(rawAssetCards: unknown): Map<string, string> {
  const names = new Map<string, string>();
  for (const { id, type, name } of recordsIn(rawAssetCards)) {
    // A card with a blank name or of another type does not claim the id.
    if (type === "character" && isFilledText(id) && isFilledText(name) && !names.has(id)) names.set(id, name);
  }
  return names;
}
